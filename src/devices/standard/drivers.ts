/** Drivers for devices that follow the Bluetooth standards, whatever their brand. */
import type { GattService } from '@/platform'
import { BLOOD_PRESSURE_UUIDS } from '../blood-pressure/driver'
import { MAX_MEASUREMENT_MS, parseBloodPressureFrame, toBloodPressureValues } from '../blood-pressure/frames'
import type { StatusEventName } from '../connection/connection-state'
import { logDeviceEvent } from '../connection/diagnostics'
import { createDriver, type DeviceSession, WrongDeviceError } from '../connection/driver'
import { sleep } from '../connection/timing'
import { emitReading } from '../emit-reading'
import { findCharacteristic, RECORD_ACCESS_CONTROL_POINT, toFullUuid } from '../gatt'
import { determineMeasurementTimes } from '../measurement-times'
import type { MeasuredValues } from '../types'
import { parseGlucose, parseTemperature, parseWeight } from './frames'
import { createLastRecordRequester } from './record-requester'

/**
 * The service IDs of these three constants are also used by the dialog filters in
 * `supported-devices.ts`, so a change affects both what the browser's dialog offers and where
 * `subscribe` looks.
 */
export const THERMOMETER_UUIDS = { service: toFullUuid(0x1809), measurement: toFullUuid(0x2a1c) } as const
export const SCALE_UUIDS = { service: toFullUuid(0x181d), measurement: toFullUuid(0x2a9d) } as const
export const GLUCOSE_METER_UUIDS = { service: toFullUuid(0x1808), measurement: toFullUuid(0x2a18) } as const

type StandardDeviceType = 'Bioland-BPM' | 'Bioland-IT' | 'SH' | 'Bioland-BGM'

/** Longest measurement with a thermometer, scale or glucose meter. */
const DEFAULT_MAX_MEASUREMENT_MS = 10_000
/**
 * A tick doesn't always send: `ask` skips it while the previous request has been unanswered for
 * less than 30 s.
 */
const RECORD_REQUEST_INTERVAL_MS = 5_000

interface StandardDevice<Type extends StandardDeviceType> {
  status: StatusEventName
  service: string
  measurement: string
  /** Name of the measured value, for the error message if the device can't measure it. */
  ability: string
  /** Longest measurement, in ms. */
  maxDuration?: number
  /** The device sends nothing without a request. Its records are numbered. */
  isSilent?: boolean
  /**
   * Returning undefined drops the message. Without `number`, the check for new records is skipped.
   */
  read(bytes: Uint8Array): { clock?: number; number?: number; values: MeasuredValues[Type] } | undefined
}

/**
 * Builds a driver whose `subscribe` passes each message through `device.read`, the record check
 * and `determineMeasurementTimes` before emitting it.
 */
function createStandardDriver<Type extends StandardDeviceType>(devType: Type, device: StandardDevice<Type>) {
  const { maxDuration = DEFAULT_MAX_MEASUREMENT_MS } = device

  async function subscribe(services: GattService[], session: DeviceSession): Promise<void> {
    const measurementCharacteristic = findCharacteristic(services, device.service, device.measurement)
    // Only the measurement characteristic is mandatory. Without a record control point, the
    // optional calls below do nothing.
    if (!measurementCharacteristic) throw new WrongDeviceError(device.ability)
    const recordsCharacteristic = findCharacteristic(
      services,
      device.service,
      RECORD_ACCESS_CONTROL_POINT.characteristic,
    )
    const lastRecordRequester = createLastRecordRequester(async () =>
      recordsCharacteristic?.write(RECORD_ACCESS_CONTROL_POINT.last),
    )
    // Taken before `listen`, so that it can't be later than the first message.
    const listeningSince = Date.now()
    await measurementCharacteristic.listen((bytes) => {
      // Messages that arrive after the session has closed stop here, before they can change the
      // state of the record requester.
      const reading = session.isOpen() && device.read(bytes)
      if (!reading) return
      const { clock: clockTime, number: recordNumber, values } = reading
      // Suppose record 7 answers requests at 100 s and 105 s, and record 8 answers one at 110 s.
      // The results are 0 (start unknown), undefined (dropped) and 105 s.
      const earliestEndTime = recordNumber === undefined ? 0 : lastRecordRequester.onRecord(recordNumber)
      if (earliestEndTime === undefined) return
      // The bound applies to the end of the measurement, so its start may lie `maxDuration`
      // earlier: 105 s becomes 95 s with the default of 10 s.
      const earliestStartTime = earliestEndTime ? earliestEndTime - maxDuration : undefined
      // A record that is sent on request may be an old one.
      const askedAt = device.isSilent ? Date.now() : listeningSince
      const measurementTimes = determineMeasurementTimes(session.deviceId, {
        message: bytes,
        clock: clockTime,
        askedAt,
        maxDuration,
        startedAt: earliestStartTime,
        isNumbered: recordNumber !== undefined,
      })
      if (measurementTimes) emitReading(devType, session, values, measurementTimes)
    })
    if (!device.isSilent) return
    // The standard requires this subscription before a request is written. The replies are ignored
    // because the records arrive through the measurement characteristic.
    await recordsCharacteristic?.listen(() => {})
    // Awaited, so a failed first request makes `subscribe` fail. Later failures are only logged.
    await lastRecordRequester.ask()
    // Not awaited, because the loop lasts as long as the session and `subscribe` would never
    // finish before that.
    void requestRecordsPeriodically(lastRecordRequester.ask, session)
  }

  /** Requests records only while a page needs them, because each request keeps the device awake. */
  async function requestRecordsPeriodically(
    requestRecord: () => Promise<void>,
    session: DeviceSession,
  ): Promise<void> {
    while (session.isOpen()) {
      await sleep(RECORD_REQUEST_INTERVAL_MS)
      // The session may have closed during the sleep, so it is checked again. An inactive page
      // only skips the request, and the loop goes on.
      if (session.isOpen() && driver.connectionState.isPageActive())
        await requestRecord().catch((error) => logDeviceEvent(devType, 'question-failed', error))
    }
  }

  // `requestRecordsPeriodically` reads `driver` only after a sleep, when this assignment is done.
  const driver = createDriver({ devType, status: device.status, subscribe })
  return driver
}

export const bloodPressureMonitor = createStandardDriver('Bioland-BPM', {
  status: 'pressureStatus',
  ...BLOOD_PRESSURE_UUIDS,
  ability: '血压',
  maxDuration: MAX_MEASUREMENT_MS,
  read(bytes) {
    const frame = parseBloodPressureFrame(bytes)
    const values = frame && toBloodPressureValues(frame)
    // No record number is passed on, so repeats are left to `determineMeasurementTimes`.
    return values && { clock: frame.clock, values }
  },
})

export const thermometer = createStandardDriver('Bioland-IT', {
  status: 'thermometerStatus',
  ...THERMOMETER_UUIDS,
  ability: '体温',
  read: parseTemperature,
})

export const weighingScale = createStandardDriver('SH', {
  status: 'scaleStatus',
  ...SCALE_UUIDS,
  ability: '体重',
  read: parseWeight,
})

export const glucoseMeter = createStandardDriver('Bioland-BGM', {
  status: 'glucoseStatus',
  ...GLUCOSE_METER_UUIDS,
  ability: '血糖',
  isSilent: true,
  read: parseGlucose,
})
