/** The spirometer. Its records are for the lung-function fields, where the doctor applies them. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { type GattCharacteristic, type GattService, platform } from '@/platform'
import { uuid } from '../gatt'
import { note } from '../link/diagnostics'
import { createDriver, type ManagedDriver, type Session, WrongDevice } from '../link/driver'
import { getScanStats } from '../link/scan'
import { isRepeated } from '../report'
import type { CopdLungFunctionRecord, SpirometerDriver } from '../types'
import { answerTo, createMessageReader, hasValues, readRecord } from './frames'

export const SPIROMETER_SERVICE = uuid(0xfff0)

const MAX_RECORDS = 50

function createSpirometer(): SpirometerDriver & ManagedDriver {
  let latest: CopdLungFunctionRecord | null = null
  let history: CopdLungFunctionRecord[] = []

  const driver = createDriver({ devType: 'COPD-RESP', status: 'copdBleStatus', subscribe })

  function take(message: Uint8Array, answers: GattCharacteristic, { name, deviceId, isOpen }: Session): void {
    if (!isOpen()) return
    const answer = answerTo(message, name.trim() || deviceId.slice(-10))
    if (answer) void answers.write(answer).catch((error) => note('COPD-RESP', 'answer-failed', error))
    const record = readRecord(message)
    if (!record || !hasValues(record)) return
    if (record.isNewTest) record.isNewTest = !isRepeated(`${deviceId} ${message}`)
    latest = record
    history = [record, ...history].slice(0, MAX_RECORDS)
    platform.events.emit('copdRecord', record)
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const own = services.find(({ uuid }) => uuid === SPIROMETER_SERVICE)?.characteristics ?? []
    const values = own.find(({ canNotify }) => canNotify)
    if (!values) throw new WrongDevice('肺功能')
    const answers = own.find(({ canWrite }) => canWrite) ?? values
    const readMessages = createMessageReader()
    await values.listen((bytes) => {
      for (const message of readMessages(bytes)) take(message, answers, session)
    })
  }

  return {
    ...driver,
    getLatestData: () => latest,
    getDataHistory: () => [...history],
    clearDataHistory() {
      history = []
    },
  }
}

export const copd: SpirometerDriver & ManagedDriver = createSpirometer()

exposeToConsole({
  __copd: () => ({ state: copd.getState(), dataHistory: copd.getDataHistory().length, scan: getScanStats() }),
})
