/** Devices that only measure, and tell it in the same way whoever made them. */
import { PRESSURE } from '../blood-pressure/driver'
import { readPressure, SHORTEST_MEASUREMENT_MS, toPressureValues } from '../blood-pressure/frames'
import { findCharacteristic, STORED_RECORDS, uuid } from '../gatt'
import type { StatusEvent } from '../link/connection-state'
import { createDriver, WrongDevice } from '../link/driver'
import { report } from '../report'
import type { MeasuredValues } from '../types'
import { readGlucose, readTemperature, readWeight } from './frames'

export const THERMOMETER = { service: uuid(0x1809), measurement: uuid(0x2a1c) } as const
export const SCALE = { service: uuid(0x181d), measurement: uuid(0x2a9d) } as const
export const GLUCOSE_METER = { service: uuid(0x1808), measurement: uuid(0x2a18) } as const

type StandardType = 'Bioland-BPM' | 'Bioland-IT' | 'SH' | 'Bioland-BGM'

interface StandardDevice<Type extends StandardType> {
  status: StatusEvent
  service: string
  measurement: string
  /** What a device that can't measure it lacks. */
  ability: string
  /** How long it measures at least, in ms. */
  takes?: number
  /** Tells nothing unasked. */
  isSilent?: boolean
  read(bytes: Uint8Array): { clock?: number; values: MeasuredValues[Type] } | undefined
}

const createStandardDriver = <Type extends StandardType>(devType: Type, device: StandardDevice<Type>) =>
  createDriver({
    devType,
    status: device.status,
    async subscribe(services, session) {
      const measurement = findCharacteristic(services, device.service, device.measurement)
      if (!measurement) throw new WrongDevice(device.ability)
      const askedAt = Date.now()
      await measurement.listen((bytes) => {
        const measured = session.isOpen() && device.read(bytes)
        if (!measured) return
        const startedAt = device.takes && Date.now() - device.takes
        report(devType, session, measured.values, { clock: measured.clock, askedAt, startedAt })
      })
      if (!device.isSilent) return
      const records = findCharacteristic(services, device.service, STORED_RECORDS.characteristic)
      await records?.listen(() => {})
      await records?.write(STORED_RECORDS.last)
    },
  })

export const pressureMonitor = createStandardDriver('Bioland-BPM', {
  status: 'pressureStatus',
  ...PRESSURE,
  ability: '血压',
  takes: SHORTEST_MEASUREMENT_MS,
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
