/**
 * Determines when a reading was measured, and thereby whose it is. Devices send stored readings, perhaps of the previous
 * resident, in the same way as new ones, and many clocks are wrong or were never set. So a clock counts only after
 * earlier readings have shown its error. If the time remains uncertain, the doctor decides.
 */
import { isRecord, toRecords } from '@/common/values'
import { platform } from '@/platform'

const CLOCK_EVIDENCE_STORAGE_KEY = 'deviceClocks'
const MESSAGES_STORAGE_KEY = 'deviceMessages'

/**
 * Devices begin to send their stored readings within this time after connecting, and never pause longer between two of
 * them.
 */
const STORED_READINGS_PERIOD_MS = 60_000
/** Within this time after connecting, a device without a clock may repeat its last reading. It stores no others. */
const LAST_READING_PERIOD_MS = 5_000
/** Longest time from the end of a measurement until its reading arrives. */
const MAX_TRANSMISSION_MS = 10_000
/** An equal message within this time is a duplicate, not a new measurement. */
const DUPLICATE_PERIOD_MS = 5_000
const MINUTE_MS = 60_000
const YEAR_MS = 365 * 24 * 60 * MINUTE_MS

/** Number of readings that are stored as evidence for a device's clock error. */
const MAX_EVIDENCE_PER_DEVICE = 5
/** Total weight of the readings that must agree on the clock error. */
const REQUIRED_EVIDENCE_WEIGHT = 3
/** Some browsers give a device a new ID each day, so the oldest IDs are dropped. */
const MAX_STORED_DEVICES = 30
/** More messages than any device stores. */
const MAX_STORED_MESSAGES = 300

/** Saves the message, also for later starts of the application. Returns true if it was received before. */
export function saveMessageAndDetectRepeat(message: string): boolean {
  const stored = platform.storage.get(MESSAGES_STORAGE_KEY)
  const storedMessages = Array.isArray(stored) ? stored : []
  const otherMessages = storedMessages.filter((other) => other !== message)
  platform.storage.set(MESSAGES_STORAGE_KEY, [...otherMessages, message].slice(-MAX_STORED_MESSAGES))
  return otherMessages.length < storedMessages.length
}

/** Shows how far a device's clock is wrong: the time of one reading, and its delay. */
interface ClockEvidence {
  clock: number
  /** From `clock` until the reading arrived, in ms. */
  delay: number
  /** The reading was just measured, so it has double weight. */
  isNew: boolean
}

function readClockEvidence(deviceId: string): ClockEvidence[] {
  const stored = platform.storage.get(CLOCK_EVIDENCE_STORAGE_KEY)
  return isRecord(stored) ? toRecords<ClockEvidence>(stored[deviceId]) : []
}

function saveClockEvidence(deviceId: string, evidence: readonly ClockEvidence[]): void {
  const stored = platform.storage.get(CLOCK_EVIDENCE_STORAGE_KEY)
  const otherDeviceEntries = Object.entries(isRecord(stored) ? stored : {}).filter(([id]) => id !== deviceId)
  const evidenceEntries = [...otherDeviceEntries, [deviceId, evidence.slice(-MAX_EVIDENCE_PER_DEVICE)]].slice(
    -MAX_STORED_DEVICES,
  )
  platform.storage.set(CLOCK_EVIDENCE_STORAGE_KEY, Object.fromEntries(evidenceEntries))
}

/**
 * Returns the shortest delay as the clock error, if enough readings agree on it. Longer delays are those of stored
 * readings.
 */
function estimateClockError(
  evidence: readonly ClockEvidence[],
  clockUncertainty: number,
): number | undefined {
  const shortestDelay = Math.min(...evidence.map(({ delay }) => delay))
  const evidenceWeight = evidence
    .filter(({ delay }) => delay <= shortestDelay + clockUncertainty)
    .reduce((sum, { isNew }) => sum + (isNew ? 2 : 1), 0)
  return evidenceWeight >= REQUIRED_EVIDENCE_WEIGHT ? shortestDelay : undefined
}

export interface ReadingContext {
  message: Uint8Array
  /**
   * Time of the measurement by the device's own clock, in ms. 0 if the clock was never set, undefined if there is none.
   */
  clock?: number
  /** When the device was connected, or last asked for stored readings. */
  askedAt: number
  /** Longest time from the start of a measurement until its reading arrives, in ms. */
  maxDuration: number
  /** Earliest possible start of the measurement, if known without the device's clock. */
  startedAt?: number
  /** The device numbers its readings, so repeated ones were already skipped. */
  isNumbered?: boolean
}

export interface MeasurementTimes {
  /** In ms, 0 if unknown. Uncertain if `startedAt` is 0. */
  measuredAt: number
  /** Earliest possible start of the measurement, in ms. 0 if unknown. */
  startedAt: number
}

/** When each device last sent any message, and when it last sent each message. */
const lastReceivedTimes = new Map<string, number>()

/** Sets the time to now. Returns the previous time, or 0. */
function updateReceivedTime(key: string): number {
  const previousTime = lastReceivedTimes.get(key) ?? 0
  lastReceivedTimes.set(key, Date.now())
  return previousTime
}

/**
 * Returns when the reading was measured, or undefined if it was received before. Call this only once for each message,
 * because an equal one counts as repeated.
 */
export function determineMeasurementTimes(
  deviceId: string,
  { message, clock: clockTime, askedAt, maxDuration, startedAt, isNumbered }: ReadingContext,
): MeasurementTimes | undefined {
  const now = Date.now()
  const timesIfNew = { measuredAt: now, startedAt: startedAt ?? now - maxDuration }
  const messageText = message.join()
  const lastMessageAt = updateReceivedTime(deviceId)
  const lastEqualMessageAt = updateReceivedTime(`${deviceId} ${messageText}`)
  if (now - lastEqualMessageAt < DUPLICATE_PERIOD_MS) return undefined
  if (clockTime === undefined) {
    const isNewReading =
      now - askedAt > LAST_READING_PERIOD_MS &&
      lastEqualMessageAt <= (startedAt ?? now - STORED_READINGS_PERIOD_MS)
    return isNewReading ? timesIfNew : { measuredAt: 0, startedAt: 0 }
  }

  const hasSentAllStoredReadings = now - Math.max(askedAt, lastMessageAt) > STORED_READINGS_PERIOD_MS
  const wasReceivedBefore = saveMessageAndDetectRepeat(messageText)
  const delay = now - clockTime
  const clockHasSeconds = clockTime % MINUTE_MS !== 0
  const clockUncertainty = MAX_TRANSMISSION_MS + (clockHasSeconds ? 0 : MINUTE_MS)
  const earlierClockEvidence = readClockEvidence(deviceId)
  const isClockStopped = earlierClockEvidence.some((reading) => reading.clock === clockTime)
  const shortestDelay = Math.min(...earlierClockEvidence.map((reading) => reading.delay))
  // During a measurement, the device may also send stored readings. So either the record number or the clock must
  // confirm that this one is new.
  const isObservedMeasurement =
    startedAt !== undefined && (isNumbered || Math.abs(delay) <= MAX_TRANSMISSION_MS)
  const isNewReading =
    !wasReceivedBefore &&
    (hasSentAllStoredReadings || isObservedMeasurement) &&
    (isClockStopped || delay <= shortestDelay + clockUncertainty)

  // Drops evidence with a longer delay: those readings were stored ones, or the clock has been set since.
  const evidence = earlierClockEvidence.filter((reading) => reading.delay <= delay + clockUncertainty)
  if (!isClockStopped) evidence.push({ clock: clockTime, delay, isNew: isNewReading })
  saveClockEvidence(deviceId, evidence)
  if (isNewReading) return timesIfNew

  const clockError = estimateClockError(evidence, clockUncertainty)
  const correctedTime = clockTime + (clockError ?? 0)
  const measuredAt = Math.abs(now - correctedTime) < YEAR_MS ? Math.min(correctedTime, now) : 0
  if (clockError === undefined || !measuredAt) return { measuredAt, startedAt: 0 }
  // The clock error includes the transmission time, unless the clock has no seconds, or the device numbers its readings:
  // such a device sends them only on request.
  const clockErrorIncludesTransmission = clockHasSeconds && !isNumbered
  if (!wasReceivedBefore)
    return {
      measuredAt,
      startedAt: measuredAt - maxDuration - (clockErrorIncludesTransmission ? 0 : clockUncertainty),
    }
  // Without seconds, the next resident's equal value in the same minute looks like a repeat.
  const mayBeNextResident = !clockHasSeconds && now - measuredAt <= clockUncertainty
  return mayBeNextResident ? { measuredAt, startedAt: 0 } : undefined
}
