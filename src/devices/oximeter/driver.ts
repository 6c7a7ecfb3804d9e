/** The pulse oximeter, by whichever of three protocols it speaks. */
import { type GattService, platform } from '@/platform'
import { findCharacteristic, toFullUuid } from '../gatt'
import { createDriver, type ManagedDriver, type Session, WrongDeviceError } from '../link/driver'
import { emitReading } from '../report'
import { findMeasurementTimes, type ReadingContext } from '../times'
import type { OximeterDriver, OximeterRealtime } from '../types'
import {
  createFrameReader,
  type OximeterValues,
  parseOximeterValues,
  parseSpotCheckTime,
  parseStandardRecord,
  REQUEST_VALUES,
} from './frames'

const STANDARD = {
  service: toFullUuid(0x1822),
  spotCheck: toFullUuid(0x2a5e),
  continuous: toFullUuid(0x2a5f),
} as const

/** Both carry the same frames. */
const STREAMS = [
  {
    service: '6e400001-b5a3-f393-e0a9-e50e24dcca9e',
    values: '6e400003-b5a3-f393-e0a9-e50e24dcca9e',
    requests: '6e400002-b5a3-f393-e0a9-e50e24dcca9e',
  },
  { service: toFullUuid(0xfff0), values: toFullUuid(0xfff2), requests: toFullUuid(0xfff1) },
] as const

export const OXIMETER_SERVICES = [STANDARD.service, ...STREAMS.map(({ service }) => service)]

/** While a finger is in it, an oximeter reports at least every second. */
const FINGER_OUT_MS = 3_000
/** Nobody leaves the finger in it for longer when the doctor has gone on to the next resident. */
const LONGEST_MS = 30_000

/** What a single measurement tells of itself, which may have been stored. */
type Stored = Pick<ReadingContext, 'message' | 'askedAt' | 'clock'>

function createOximeter(): OximeterDriver & ManagedDriver {
  let last: OximeterValues & { updatedAt: number } = { spo2: null, pr: null, pi: null, updatedAt: 0 }
  /** When a value came last, or could have come first. */
  let heardAt = 0
  /** When the finger was put in, or the earliest that it can have been. */
  let startedAt = 0

  const driver = createDriver({ devType: 'PULSE-OXIMETER', status: 'oximeterStatus', subscribe })

  function getRealtime(): OximeterRealtime {
    const { battery, name } = driver.getState()
    return { ...last, battery, name }
  }

  function take(values: OximeterValues | undefined, session: Session, stored?: Stored): void {
    if (!values || !session.isOpen()) return
    const now = Date.now()
    if (now - heardAt > FINGER_OUT_MS) startedAt = now
    heardAt = now
    const times = stored
      ? findMeasurementTimes(session.deviceId, { ...stored, takes: LONGEST_MS })
      : { measuredAt: now, startedAt }
    if (!times) return
    const { spo2, pr, pi } = values
    const measured = { spo2: spo2 ?? undefined, pr: pr ?? undefined, pi: pi ?? undefined }
    emitReading('PULSE-OXIMETER', session, measured, times)
    last = { ...values, updatedAt: times.measuredAt || now }
    platform.events.emit('oximeterRealtime', getRealtime())
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    // Whoever's finger is in it by now, nobody has seen it put in.
    const now = Date.now()
    if (now - heardAt > LONGEST_MS) startedAt = now - LONGEST_MS
    heardAt = Number.POSITIVE_INFINITY
    await listen(services, session).finally(() => {
      heardAt = Date.now()
    })
  }

  async function listen(services: GattService[], session: Session): Promise<void> {
    const spotCheck = findCharacteristic(services, STANDARD.service, STANDARD.spotCheck)
    const continuous = findCharacteristic(services, STANDARD.service, STANDARD.continuous)
    const askedAt = Date.now()
    await spotCheck?.listen((bytes) =>
      take(parseStandardRecord(bytes), session, {
        message: bytes,
        askedAt,
        clock: parseSpotCheckTime(bytes),
      }),
    )
    await continuous?.listen((bytes) => take(parseStandardRecord(bytes), session))
    if (spotCheck || continuous) return

    for (const { service, values, requests } of STREAMS) {
      const own = services.find(({ uuid }) => uuid === service)?.characteristics ?? []
      const stream = own.find(({ uuid }) => uuid === values) ?? own.find(({ canNotify }) => canNotify)
      if (!stream) continue
      const readFrames = createFrameReader()
      await stream.listen((bytes) => {
        for (const data of readFrames(bytes)) take(parseOximeterValues(data), session)
      })
      // Most send their values unasked, so neither a refusal nor silence matters.
      void findCharacteristic(services, service, requests)
        ?.write(REQUEST_VALUES)
        .catch(() => {})
      return
    }
    throw new WrongDeviceError('血氧')
  }

  return { ...driver, getRealtime }
}

export const oxi: OximeterDriver & ManagedDriver = createOximeter()
