/** How a reading gets from a driver to the pages. */
import { platform } from '@/platform'
import type { Session } from './link/driver'
import './events'
import type { DeviceReading, MeasuredValues, ReadingType } from './types'

/** What a device has stored it hands over at once when it is asked. */
const HANDING_OVER_MS = 10_000
/** Devices' clocks stray, and many leave the seconds out. */
const TOLERANCE_MS = 2 * 60_000

/** What a device with a memory tells of a measurement. */
interface Circumstances {
  /** By the device's own clock; 0 when it surely is an old one of which nobody knows the time. */
  clock?: number
  /** When the device was last asked for what it has stored. */
  askedAt: number
  startedAt?: number
}

/**
 * Stored measurements, perhaps of the resident before, arrive in the same way as new ones. While they may be coming,
 * only the device's clock tells the two apart; 0 stands for a time that nobody knows.
 */
export function findTime({ clock, askedAt }: Circumstances): number {
  const now = Date.now()
  const isNew = now - askedAt > HANDING_OVER_MS
  if (isNew || clock === undefined || Math.abs(now - clock) <= TOLERANCE_MS) return now
  return clock < now ? clock : 0
}

const MAX_REMEMBERED = 100
const reported = new Set<string>()

/** After a lost link many devices hand over once more what the doctor may have corrected since. */
export function isRepeated(measurement: string): boolean {
  if (reported.has(measurement)) return true
  reported.add(measurement)
  const [oldest] = reported
  if (reported.size > MAX_REMEMBERED) reported.delete(oldest!)
  return false
}

/** Answers when it was measured, in ms; nothing when it was told before. */
export function report<Type extends ReadingType>(
  devType: Type,
  { deviceId, name }: Session,
  values: MeasuredValues[Type],
  circumstances: Circumstances,
): number | undefined {
  const { clock, startedAt } = circumstances
  if (clock && isRepeated(JSON.stringify([deviceId, clock, values]))) return undefined
  const measuredAt = findTime(circumstances)
  const data = { devType, deviceId, name, measuredAt, startedAt, ...values }
  platform.events.emit('getBleValue', { data: data as DeviceReading })
  return measuredAt
}
