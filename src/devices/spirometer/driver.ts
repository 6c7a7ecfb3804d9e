/** The spirometer. Its records are for the lung-function fields, where the doctor applies them. */
import type { GattCharacteristic, GattService } from '@/platform'
import { uuid } from '../gatt'
import { note } from '../link/diagnostics'
import { createDriver, type ManagedDriver, type Session } from '../link/driver'
import type { CopdLungFunctionRecord, SpirometerDriver } from '../types'
import { answerTo, readRecord } from './frames'

export const SPIROMETER_SERVICE = uuid(0xfff0)

const MAX_RECORDS = 50

type Listener = (record: CopdLungFunctionRecord) => void

function createSpirometer(): SpirometerDriver & ManagedDriver {
  let latest: CopdLungFunctionRecord | null = null
  let history: CopdLungFunctionRecord[] = []
  const listeners = new Set<Listener>()

  const driver = createDriver({ devType: 'COPD-RESP', status: 'copdBleStatus', subscribe })

  function take(bytes: Uint8Array, answers: GattCharacteristic, { name, deviceId, isOpen }: Session): void {
    if (!isOpen()) return
    const answer = answerTo(bytes, name.trim() || deviceId.slice(-10))
    if (answer) void answers.write(answer).catch((error) => note('COPD-RESP', 'answer-failed', error))
    const record = readRecord(bytes)
    if (!record) return
    latest = record
    history = [record, ...history].slice(0, MAX_RECORDS)
    for (const listener of [...listeners]) listener(record)
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const own = services.find(({ uuid }) => uuid === SPIROMETER_SERVICE)?.characteristics ?? []
    const values = own.find(({ canNotify }) => canNotify)
    if (!values) throw new Error('这台设备没有肺功能测量功能')
    const answers = own.find(({ canWrite }) => canWrite) ?? values
    await values.listen((bytes) => take(bytes, answers, session))
  }

  return {
    ...driver,
    getLatestData: () => latest,
    getDataHistory: () => [...history],
    clearDataHistory() {
      history = []
    },
    subscribeData(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export const copd: SpirometerDriver & ManagedDriver = createSpirometer()
