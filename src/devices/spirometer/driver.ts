/** The spirometer. Its records are for the lung-function fields, where the doctor applies them. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { type GattCharacteristic, type GattService, platform } from '@/platform'
import { toFullUuid } from '../gatt'
import { logDeviceEvent } from '../link/diagnostics'
import { createDriver, type ManagedDriver, type Session, WrongDeviceError } from '../link/driver'
import { getScanStats } from '../link/scan'
import { saveAndDetectRepeat } from '../times'
import type { CopdLungFunctionRecord, SpirometerDriver } from '../types'
import { buildReplyTo, createMessageReader, hasMeasuredValues, parseSpirometerFrame } from './frames'

export const SPIROMETER_SERVICE = toFullUuid(0xfff0)

const MAX_RECORDS = 50
/** When it is connected it tells its last test again, perhaps of another resident. */
const TELLING_AGAIN_MS = 15_000
/** Nobody breathes out twice in this time: the same line was only sent twice. */
const SHORTEST_TEST_MS = 5_000

function createSpirometer(): SpirometerDriver & ManagedDriver {
  let latest: CopdLungFunctionRecord | null = null
  let history: CopdLungFunctionRecord[] = []

  const driver = createDriver({ devType: 'COPD-RESP', status: 'copdBleStatus', subscribe })

  /**
   * Answers whether a test was just made. Its line says no time: what was told over an earlier connection is old, and
   * what comes a second time over this one is a second test with the same result.
   */
  function createJudge() {
    const listeningSince = Date.now()
    const newAt = new Map<string, number>()
    return (line: string): 'new' | 'old' | 'doubled' => {
      const now = Date.now()
      const wasOld = saveAndDetectRepeat(line)
      const before = newAt.get(line)
      if (before !== undefined && now - before < SHORTEST_TEST_MS) return 'doubled'
      if (before === undefined && (wasOld || now - listeningSince < TELLING_AGAIN_MS)) return 'old'
      newAt.set(line, now)
      return 'new'
    }
  }

  function take(
    message: Uint8Array,
    answers: GattCharacteristic,
    judge: ReturnType<typeof createJudge>,
    { name, deviceId, isOpen }: Session,
  ): void {
    if (!isOpen()) return
    const answer = buildReplyTo(message, name.trim() || deviceId.slice(-10))
    if (answer)
      void answers.write(answer).catch((error) => logDeviceEvent('COPD-RESP', 'answer-failed', error))
    const record = parseSpirometerFrame(message)
    if (!record || !hasMeasuredValues(record)) return
    const verdict = record.isNewTest ? judge(message.join()) : 'old'
    if (verdict === 'doubled') return
    record.isNewTest = verdict === 'new'
    latest = record
    history = [record, ...history].slice(0, MAX_RECORDS)
    platform.events.emit('copdRecord', record)
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const own = services.find(({ uuid }) => uuid === SPIROMETER_SERVICE)?.characteristics ?? []
    const values = own.find(({ canNotify }) => canNotify)
    if (!values) throw new WrongDeviceError('肺功能')
    const answers = own.find(({ canWrite }) => canWrite) ?? values
    const readMessages = createMessageReader()
    const judge = createJudge()
    await values.listen((bytes) => {
      for (const message of readMessages(bytes)) take(message, answers, judge, session)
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
