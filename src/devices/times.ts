/**
 * When a reading was measured, which tells whose it is. What a device has stored, perhaps of the resident before,
 * arrives in the same way as what it measures now, and many devices' clocks are wrong or were never set. So a clock
 * counts only once the device has shown how far it is out, and what remains uncertain is left to the doctor.
 */
import { isRecord, toRecords } from '@/common/values'
import { platform } from '@/platform'

const CLOCKS = 'deviceClocks'
const TOLD = 'deviceMessages'

/** A device begins to hand over what it has stored within a minute, and then goes on without longer pauses. */
const HANDING_OVER_MS = 60_000
/** Without a clock it can't store much: at most the last reading, which it tells at once, and perhaps again. */
const CLOCKLESS_MS = 5_000
/** From the end of a measurement until it is here. */
const ON_ITS_WAY_MS = 10_000
/** Nobody measures twice in this time: the same was only sent twice. */
const SENT_TWICE_MS = 5_000
/** Many clocks leave the seconds out. */
const MINUTE = 60_000
const YEAR = 365 * 24 * 60 * MINUTE

/** So many of a device's last readings count, and so many of them must agree. */
const CONSIDERED = 5
const ENOUGH = 3
/** Some browsers give a device another identifier each day. */
const MAX_DEVICES = 30
/** More than a device stores. */
const MAX_TOLD = 300

/** Remembers what a device tells, also beyond the next start. Answers whether it was told before. */
export function saveAndDetectRepeat(message: string): boolean {
  const stored = platform.storage.get(TOLD)
  const told = Array.isArray(stored) ? stored : []
  const others = told.filter((other) => other !== message)
  platform.storage.set(TOLD, [...others, message].slice(-MAX_TOLD))
  return others.length < told.length
}

/** A reading as evidence of how far its device's clock is out. */
interface Evidence {
  clock: number
  /** How long after that time it came, in ms. */
  delay: number
  /** It was measured just then, which counts for two. */
  isNew: boolean
}

function readEvidence(deviceId: string): Evidence[] {
  const stored = platform.storage.get(CLOCKS)
  return isRecord(stored) ? toRecords<Evidence>(stored[deviceId]) : []
}

function keepEvidence(deviceId: string, evidence: readonly Evidence[]): void {
  const stored = platform.storage.get(CLOCKS)
  const others = Object.entries(isRecord(stored) ? stored : {}).filter(([id]) => id !== deviceId)
  const devices = [...others, [deviceId, evidence.slice(-CONSIDERED)]].slice(-MAX_DEVICES)
  platform.storage.set(CLOCKS, Object.fromEntries(devices))
}

/**
 * How far the clock is out: several readings came that long after their time, and none came sooner. What a device had
 * to store first comes later than that, and even several may come equally late.
 */
function findError(evidence: readonly Evidence[], uncertainty: number): number | undefined {
  const error = Math.min(...evidence.map(({ delay }) => delay))
  const shown = evidence
    .filter(({ delay }) => delay <= error + uncertainty)
    .reduce((sum, { isNew }) => sum + (isNew ? 2 : 1), 0)
  return shown >= ENOUGH ? error : undefined
}

export interface ReadingContext {
  /** The bytes that it arrived as. */
  message: Uint8Array
  /** When it was measured by the device's own clock, in ms. */
  clock?: number
  /** When the device was connected, or last asked for what it has stored. */
  askedAt: number
  /** How long it takes at most from the beginning of a measurement until it is here. */
  takes: number
  /** When it began, where the device has let us see that. */
  startedAt?: number
  /** The device counts its readings, and this one was not there before. */
  isNumbered?: boolean
}

export interface MeasurementTimes {
  /** In ms; 0 when nobody knows. Without a start it is only what the device says. */
  measuredAt: number
  /** It surely began no earlier; 0 when that is uncertain. */
  startedAt: number
}

/** When each device was last heard, and when each of its messages. */
const heardAt = new Map<string, number>()

/** Answers when it was heard before; 0 when it wasn't. */
function hear(what: string): number {
  const before = heardAt.get(what) ?? 0
  heardAt.set(what, Date.now())
  return before
}

/** Nothing for what the device has told before. */
export function findMeasurementTimes(
  deviceId: string,
  { message, clock, askedAt, takes, startedAt, isNumbered }: ReadingContext,
): MeasurementTimes | undefined {
  const now = Date.now()
  const justNow = { measuredAt: now, startedAt: startedAt ?? now - takes }
  const told = message.join()
  const lastAt = hear(deviceId)
  const sameAt = hear(`${deviceId} ${told}`)
  if (now - sameAt < SENT_TWICE_MS) return undefined
  if (clock === undefined) {
    const isNew = now - askedAt > CLOCKLESS_MS && sameAt <= (startedAt ?? now - HANDING_OVER_MS)
    return isNew ? justNow : { measuredAt: 0, startedAt: 0 }
  }

  const isQuiet = now - Math.max(askedAt, lastAt) > HANDING_OVER_MS
  const isRepeated = saveAndDetectRepeat(told)
  const delay = now - clock
  const tellsSeconds = clock % MINUTE !== 0
  const uncertainty = ON_ITS_WAY_MS + (tellsSeconds ? 0 : MINUTE)
  const earlier = readEvidence(deviceId)
  const standsStill = earlier.some((reading) => reading.clock === clock)
  const soonest = Math.min(...earlier.map((reading) => reading.delay))
  // While a device measures, it may also be handing over what it has stored.
  const wasSeen = startedAt !== undefined && (isNumbered || Math.abs(delay) <= ON_ITS_WAY_MS)
  const isNew = !isRepeated && (isQuiet || wasSeen) && (standsStill || delay <= soonest + uncertainty)

  // One that comes sooner shows that the others came late, or that somebody has set the clock.
  const evidence = earlier.filter((reading) => reading.delay <= delay + uncertainty)
  if (!standsStill) evidence.push({ clock, delay, isNew })
  keepEvidence(deviceId, evidence)
  if (isNew) return justNow

  const error = findError(evidence, uncertainty)
  const time = clock + (error ?? 0)
  const measuredAt = Math.abs(now - time) < YEAR ? Math.min(time, now) : 0
  if (error === undefined || !measuredAt) return { measuredAt, startedAt: 0 }
  // How long it was on its way is in the error of a clock that tells seconds, unless the device waits to be asked.
  const isExact = tellsSeconds && !isNumbered
  if (!isRepeated) return { measuredAt, startedAt: measuredAt - takes - (isExact ? 0 : uncertainty) }
  // Within one minute of a clock that tells none, the next resident's equal value looks the same.
  const mayBeAnother = !tellsSeconds && now - measuredAt <= uncertainty
  return mayBeAnother ? { measuredAt, startedAt: 0 } : undefined
}
