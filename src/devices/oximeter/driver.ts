/** Driver for pulse oximeters, with the standard service or one of two manufacturer-specific ones. */
import { type GattService, platform } from '@/platform'
import { createDriver, type DeviceSession, type ManagedDriver, WrongDeviceError } from '../connection/driver'
import { emitReading } from '../emit-reading'
import { findCharacteristic, toFullUuid } from '../gatt'
import { determineMeasurementTimes, type ReadingContext } from '../measurement-times'
import type { OximeterDriver, OximeterRealtime } from '../types'
import {
  createFrameReader,
  type ParsedOximeterValues,
  parseOximeterValues,
  parseSpotCheckTime,
  parseStandardValues,
  VALUES_REQUEST,
} from './frames'

const STANDARD_SERVICE_UUIDS = {
  service: toFullUuid(0x1822),
  spotCheck: toFullUuid(0x2a5e),
  continuous: toFullUuid(0x2a5f),
} as const

/** Both services send the same frames. */
const MANUFACTURER_SERVICE_UUIDS = [
  {
    service: '6e400001-b5a3-f393-e0a9-e50e24dcca9e',
    values: '6e400003-b5a3-f393-e0a9-e50e24dcca9e',
    requests: '6e400002-b5a3-f393-e0a9-e50e24dcca9e',
  },
  { service: toFullUuid(0xfff0), values: toFullUuid(0xfff2), requests: toFullUuid(0xfff1) },
] as const

export const OXIMETER_SERVICE_UUIDS = [
  STANDARD_SERVICE_UUIDS.service,
  ...MANUFACTURER_SERVICE_UUIDS.map(({ service }) => service),
]

/** With a finger in it, an oximeter reports at least every second. After a longer gap, the finger was removed. */
const FINGER_REMOVED_TIMEOUT_MS = 3_000
/** Longest assumed time from inserting the finger until its values arrive. */
const MAX_MEASUREMENT_MS = 30_000

/** Shows when a spot check was made: the oximeter may have stored it earlier. */
type SpotCheckContext = Pick<ReadingContext, 'message' | 'askedAt' | 'clock'>

function createOximeter(): OximeterDriver & ManagedDriver {
  let lastReading: ParsedOximeterValues & { updatedAt: number } = {
    spo2: null,
    pr: null,
    pi: null,
    updatedAt: 0,
  }
  /**
   * When the last values arrived. A long gap after them means that the next values are from a new finger. Subscribing
   * doesn't count as a gap: it sets this to infinity at its start, and to the current time at its end.
   */
  let lastValuesAt = 0
  /** When the finger was inserted, or the earliest possible time if that is unknown. */
  let fingerInsertedAt = 0

  const driver = createDriver({ devType: 'PULSE-OXIMETER', status: 'oximeterStatus', subscribe })

  function getRealtime(): OximeterRealtime {
    const { battery, name } = driver.getState()
    return { ...lastReading, battery, name }
  }

  function onValues(
    values: ParsedOximeterValues | undefined,
    session: DeviceSession,
    spotCheck?: SpotCheckContext,
  ): void {
    if (!values || !session.isOpen()) return
    const now = Date.now()
    if (now - lastValuesAt > FINGER_REMOVED_TIMEOUT_MS) fingerInsertedAt = now
    lastValuesAt = now
    const measurementTimes = spotCheck
      ? determineMeasurementTimes(session.deviceId, { ...spotCheck, maxDuration: MAX_MEASUREMENT_MS })
      : { measuredAt: now, startedAt: fingerInsertedAt }
    if (!measurementTimes) return
    const { spo2, pr, pi } = values
    const measuredValues = { spo2: spo2 ?? undefined, pr: pr ?? undefined, pi: pi ?? undefined }
    emitReading('PULSE-OXIMETER', session, measuredValues, measurementTimes)
    lastReading = { ...values, updatedAt: measurementTimes.measuredAt || now }
    platform.events.emit('oximeterRealtime', getRealtime())
  }

  async function subscribe(services: GattService[], session: DeviceSession): Promise<void> {
    // A finger may have been inserted before the connection, so the earliest possible time counts.
    const now = Date.now()
    if (now - lastValuesAt > MAX_MEASUREMENT_MS) fingerInsertedAt = now - MAX_MEASUREMENT_MS
    lastValuesAt = Number.POSITIVE_INFINITY
    await subscribeToValues(services, session).finally(() => {
      lastValuesAt = Date.now()
    })
  }

  async function subscribeToValues(services: GattService[], session: DeviceSession): Promise<void> {
    const spotCheckCharacteristic = findCharacteristic(
      services,
      STANDARD_SERVICE_UUIDS.service,
      STANDARD_SERVICE_UUIDS.spotCheck,
    )
    const continuousCharacteristic = findCharacteristic(
      services,
      STANDARD_SERVICE_UUIDS.service,
      STANDARD_SERVICE_UUIDS.continuous,
    )
    const listeningSince = Date.now()
    await spotCheckCharacteristic?.listen((bytes) =>
      onValues(parseStandardValues(bytes), session, {
        message: bytes,
        askedAt: listeningSince,
        clock: parseSpotCheckTime(bytes),
      }),
    )
    await continuousCharacteristic?.listen((bytes) => onValues(parseStandardValues(bytes), session))
    if (spotCheckCharacteristic || continuousCharacteristic) return

    for (const { service, values, requests } of MANUFACTURER_SERVICE_UUIDS) {
      const characteristics = services.find(({ uuid }) => uuid === service)?.characteristics ?? []
      const valuesCharacteristic =
        characteristics.find(({ uuid }) => uuid === values) ??
        characteristics.find(({ canNotify }) => canNotify)
      if (!valuesCharacteristic) continue
      const readFrames = createFrameReader()
      await valuesCharacteristic.listen((bytes) => {
        for (const data of readFrames(bytes)) onValues(parseOximeterValues(data), session)
      })
      // Most oximeters send their values without this request, so a failure doesn't matter.
      void findCharacteristic(services, service, requests)
        ?.write(VALUES_REQUEST)
        .catch(() => {})
      return
    }
    throw new WrongDeviceError('血氧')
  }

  return { ...driver, getRealtime }
}

export const oxi: OximeterDriver & ManagedDriver = createOximeter()
