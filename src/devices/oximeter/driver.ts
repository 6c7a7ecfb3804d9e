/** The pulse oximeter, by whichever of three protocols it speaks. */
import { type GattService, platform } from '@/platform'
import { findCharacteristic, uuid } from '../gatt'
import { createDriver, type ManagedDriver, type Session } from '../link/driver'
import { report } from '../report'
import type { OximeterDriver, OximeterRealtime } from '../types'
import {
  createFrameReader,
  type OximeterValues,
  REQUEST_VALUES,
  readStandardRecord,
  readValues,
} from './frames'

const STANDARD = { service: uuid(0x1822), spotCheck: uuid(0x2a5e), continuous: uuid(0x2a5f) } as const

/** Both carry the same frames. */
const STREAMS = [
  {
    service: '6e400001-b5a3-f393-e0a9-e50e24dcca9e',
    values: '6e400003-b5a3-f393-e0a9-e50e24dcca9e',
    requests: '6e400002-b5a3-f393-e0a9-e50e24dcca9e',
  },
  { service: uuid(0xfff0), values: uuid(0xfff2), requests: uuid(0xfff1) },
] as const

export const OXIMETER_SERVICES = [STANDARD.service, ...STREAMS.map(({ service }) => service)]

function createOximeter(): OximeterDriver & ManagedDriver {
  let last: OximeterValues & { updatedAt: number } = { spo2: null, pr: null, pi: null, updatedAt: 0 }

  const driver = createDriver({ devType: 'PULSE-OXIMETER', status: 'oximeterStatus', subscribe })

  function getRealtime(): OximeterRealtime {
    const { battery, name } = driver.getState()
    return { ...last, battery, name }
  }

  function take(values: OximeterValues | undefined, session: Session): void {
    if (!values || !session.isOpen()) return
    last = { ...values, updatedAt: Date.now() }
    platform.events.emit('oximeterRealtime', getRealtime())
    const { spo2, pr, pi } = values
    const measured = { spo2: spo2 ?? undefined, pr: pr ?? undefined, pi: pi ?? undefined }
    report('PULSE-OXIMETER', session, measured)
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const standard =
      findCharacteristic(services, STANDARD.service, STANDARD.spotCheck) ??
      findCharacteristic(services, STANDARD.service, STANDARD.continuous)
    if (standard) return standard.listen((bytes) => take(readStandardRecord(bytes), session))

    for (const { service, values, requests } of STREAMS) {
      const stream = findCharacteristic(services, service, values)
      if (!stream) continue
      const readFrames = createFrameReader()
      await stream.listen((bytes) => {
        for (const data of readFrames(bytes)) take(readValues(data), session)
      })
      // Most send their values unasked, so a refusal doesn't matter.
      await findCharacteristic(services, service, requests)
        ?.write(REQUEST_VALUES)
        .catch(() => {})
      return
    }
    throw new Error('这台设备没有血氧测量功能')
  }

  return { ...driver, getRealtime }
}

export const oxi: OximeterDriver & ManagedDriver = createOximeter()
