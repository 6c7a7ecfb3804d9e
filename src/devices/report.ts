/** How a reading gets from a driver to the pages. */
import { platform } from '@/platform'
import type { Session } from './link/driver'
import './events'
import type { DeviceReading, MeasuredValues, ReadingType } from './types'

/** What a device has stored it hands over at once when it is asked. */
const HANDING_OVER_MS = 10_000
/** Devices' clocks stray, and many leave the seconds out. */
const TOLERANCE_MS = 2 * 60_000

/**
 * Stored measurements, perhaps of the resident before, arrive in the same way as new ones. While they may be coming,
 * only the device's clock tells the two apart; 0 stands for a time that nobody knows.
 */
export function measuredAt(deviceClock: number | undefined, askedAt: number): number {
  const now = Date.now()
  const isNew = now - askedAt > HANDING_OVER_MS
  if (isNew || deviceClock === undefined || Math.abs(now - deviceClock) <= TOLERANCE_MS) return now
  return deviceClock < now ? deviceClock : 0
}

export function report<Type extends ReadingType>(
  devType: Type,
  { deviceId, name }: Session,
  time: number,
  values: MeasuredValues[Type],
): void {
  const data = { devType, deviceId, name, measuredAt: time, ...values }
  platform.events.emit('getBleValue', { data: data as DeviceReading })
}
