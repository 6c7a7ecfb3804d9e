/** Devices that only measure, and tell it in the same way whoever made them. */
import type { GattService } from '@/platform'
import { PRESSURE } from '../blood-pressure/driver'
import { LONGEST_MEASUREMENT_MS, readPressure, toPressureValues } from '../blood-pressure/frames'
import { findCharacteristic, STORED_RECORDS, uuid } from '../gatt'
import type { StatusEvent } from '../link/connection-state'
import { note } from '../link/diagnostics'
import { createDriver, type Session, WrongDevice } from '../link/driver'
import { pause } from '../link/timing'
import { report } from '../report'
import { findTimes } from '../times'
import type { MeasuredValues } from '../types'
import { readGlucose, readTemperature, readWeight } from './frames'
import { createNews } from './news'

export const THERMOMETER = { service: uuid(0x1809), measurement: uuid(0x2a1c) } as const
export const SCALE = { service: uuid(0x181d), measurement: uuid(0x2a9d) } as const
export const GLUCOSE_METER = { service: uuid(0x1808), measurement: uuid(0x2a18) } as const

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
    if (!measurement) throw new WrongDevice(device.ability)
    const records = findCharacteristic(services, device.service, STORED_RECORDS.characteristic)
    const news = createNews(async () => records?.write(STORED_RECORDS.last))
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
      const times = findTimes(session.deviceId, {
        message: bytes,
        clock,
        askedAt,
        takes,
        startedAt,
        isNumbered: number !== undefined,
      })
      if (times) report(devType, session, values, times)
    })
    if (!device.isSilent) return
    await records?.listen(() => {})
    await news.ask()
    void goOnAsking(news.ask, session)
  }

  /** As long as a page waits for news: questions keep the device awake. */
  async function goOnAsking(ask: () => Promise<void>, session: Session): Promise<void> {
    while (session.isOpen()) {
      await pause(BETWEEN_QUESTIONS_MS)
      if (session.isOpen() && driver.connection.isPageActive())
        await ask().catch((error) => note(devType, 'question-failed', error))
    }
  }

  const driver = createDriver({ devType, status: device.status, subscribe })
  return driver
}

export const pressureMonitor = createStandardDriver('Bioland-BPM', {
  status: 'pressureStatus',
  ...PRESSURE,
  ability: '血压',
  takes: LONGEST_MEASUREMENT_MS,
  read(bytes) {
    const frame = readPressure(bytes)
    const values = frame && toPressureValues(frame)
    return values && { clock: frame.clock, values }
  },
})

export const thermometer = createStandardDriver('Bioland-IT', {
  status: 'thermometerStatus',
  ...THERMOMETER,
  ability: '体温',
  read: readTemperature,
})

export const scale = createStandardDriver('SH', {
  status: 'scaleStatus',
  ...SCALE,
  ability: '体重',
  read: readWeight,
})

export const glucoseMeter = createStandardDriver('Bioland-BGM', {
  status: 'glucoseStatus',
  ...GLUCOSE_METER,
  ability: '血糖',
  isSilent: true,
  read: readGlucose,
})
