/** Devices that only measure, and tell it in the same way whoever made them. */
import type { GattService } from '@/platform'
import { BLOOD_PRESSURE_UUIDS } from '../blood-pressure/driver'
import { LONGEST_MEASUREMENT_MS, parsePressureFrame, toPressureValues } from '../blood-pressure/frames'
import { findCharacteristic, RECORD_ACCESS_CONTROL_POINT, toFullUuid } from '../gatt'
import type { StatusEvent } from '../link/connection-state'
import { logDeviceEvent } from '../link/diagnostics'
import { createDriver, type Session, WrongDeviceError } from '../link/driver'
import { sleep } from '../link/timing'
import { emitReading } from '../report'
import { findMeasurementTimes } from '../times'
import type { MeasuredValues } from '../types'
import { parseGlucose, parseTemperature, parseWeight } from './frames'
import { createRecordRequester } from './news'

export const THERMOMETER_UUIDS = { service: toFullUuid(0x1809), measurement: toFullUuid(0x2a1c) } as const
export const SCALE_UUIDS = { service: toFullUuid(0x181d), measurement: toFullUuid(0x2a9d) } as const
export const GLUCOSE_METER_UUIDS = { service: toFullUuid(0x1808), measurement: toFullUuid(0x2a18) } as const

type StandardType = 'Bioland-BPM' | 'Bioland-IT' | 'SH' | 'Bioland-BGM'

/** Nobody stands on a scale or holds a thermometer for longer. */
const LONGEST_MS = 10_000
const BETWEEN_QUESTIONS_MS = 5_000

interface StandardDevice<Type extends StandardType> {
  status: StatusEvent
  service: string
  measurement: string
  /** What a device that can't measure it lacks. */
  ability: string
  /** How long it measures at most, in ms. */
  takes?: number
  /** Tells nothing unasked. Its records have numbers. */
  isSilent?: boolean
  read(bytes: Uint8Array): { clock?: number; number?: number; values: MeasuredValues[Type] } | undefined
}

function createStandardDriver<Type extends StandardType>(devType: Type, device: StandardDevice<Type>) {
  const { takes = LONGEST_MS } = device

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const measurement = findCharacteristic(services, device.service, device.measurement)
    if (!measurement) throw new WrongDeviceError(device.ability)
    const records = findCharacteristic(services, device.service, RECORD_ACCESS_CONTROL_POINT.characteristic)
    const news = createRecordRequester(async () => records?.write(RECORD_ACCESS_CONTROL_POINT.last))
    const listeningSince = Date.now()
    await measurement.listen((bytes) => {
      const measured = session.isOpen() && device.read(bytes)
      if (!measured) return
      const { clock, number, values } = measured
      const since = number === undefined ? 0 : news.take(number)
      if (since === undefined) return
      const startedAt = since ? since - takes : undefined
      // Whoever speaks only when asked may be telling of any time.
      const askedAt = device.isSilent ? Date.now() : listeningSince
      const times = findMeasurementTimes(session.deviceId, {
        message: bytes,
        clock,
        askedAt,
        takes,
        startedAt,
        isNumbered: number !== undefined,
      })
      if (times) emitReading(devType, session, values, times)
    })
    if (!device.isSilent) return
    await records?.listen(() => {})
    await news.ask()
    void goOnAsking(news.ask, session)
  }

  /** As long as a page waits for news: questions keep the device awake. */
  async function goOnAsking(ask: () => Promise<void>, session: Session): Promise<void> {
    while (session.isOpen()) {
      await sleep(BETWEEN_QUESTIONS_MS)
      if (session.isOpen() && driver.connection.isPageActive())
        await ask().catch((error) => logDeviceEvent(devType, 'question-failed', error))
    }
  }

  const driver = createDriver({ devType, status: device.status, subscribe })
  return driver
}

export const pressureMonitor = createStandardDriver('Bioland-BPM', {
  status: 'pressureStatus',
  ...BLOOD_PRESSURE_UUIDS,
  ability: '血压',
  takes: LONGEST_MEASUREMENT_MS,
  read(bytes) {
    const frame = parsePressureFrame(bytes)
    const values = frame && toPressureValues(frame)
    return values && { clock: frame.clock, values }
  },
})

export const thermometer = createStandardDriver('Bioland-IT', {
  status: 'thermometerStatus',
  ...THERMOMETER_UUIDS,
  ability: '体温',
  read: parseTemperature,
})

export const scale = createStandardDriver('SH', {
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
