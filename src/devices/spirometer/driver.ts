/** Driver for spirometers, which send lung-function tests and vital signs. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { type GattCharacteristic, type GattService, platform } from '@/platform'
import { logDeviceEvent } from '../connection/diagnostics'
import { createDriver, type DeviceSession, type ManagedDriver, WrongDeviceError } from '../connection/driver'
import { getScanStats } from '../connection/scan'
import { toFullUuid } from '../gatt'
import { saveMessageAndDetectRepeat } from '../measurement-times'
import type { CopdLungFunctionRecord, SpirometerDriver } from '../types'
import { buildReplyTo, createMessageReader, hasMeasuredValues, parseSpirometerFrame } from './frames'

export const SPIROMETER_SERVICE_UUID = toFullUuid(0xfff0)

const MAX_HISTORY_LENGTH = 50
/** Soon after connecting, the spirometer may send its last test again, perhaps of another resident. */
const RESEND_PERIOD_AFTER_CONNECTING_MS = 15_000
/** No test is shorter, so an equal line within this time is a duplicate. */
const MIN_TEST_DURATION_MS = 5_000

function createSpirometer(): SpirometerDriver & ManagedDriver {
  let latestRecord: CopdLungFunctionRecord | null = null
  let recordHistory: CopdLungFunctionRecord[] = []

  const driver = createDriver({ devType: 'COPD-RESP', status: 'copdBleStatus', subscribe })

  /**
   * Returns a function that tells new tests from old ones, because their lines contain no time. A line is old if it
   * arrives soon after connecting or was received before. But if this connection repeats the line of a new test, that is
   * another test with the same result.
   */
  function createTestClassifier() {
    const listeningSince = Date.now()
    const newTestTimes = new Map<string, number>()
    return (line: string): 'new' | 'old' | 'doubled' => {
      const now = Date.now()
      const wasReceivedBefore = saveMessageAndDetectRepeat(line)
      const previousTime = newTestTimes.get(line)
      if (previousTime !== undefined && now - previousTime < MIN_TEST_DURATION_MS) return 'doubled'
      if (
        previousTime === undefined &&
        (wasReceivedBefore || now - listeningSince < RESEND_PERIOD_AFTER_CONNECTING_MS)
      )
        return 'old'
      newTestTimes.set(line, now)
      return 'new'
    }
  }

  function onMessage(
    message: Uint8Array,
    replyCharacteristic: GattCharacteristic,
    classifyTest: ReturnType<typeof createTestClassifier>,
    { name, deviceId, isOpen }: DeviceSession,
  ): void {
    if (!isOpen()) return
    const reply = buildReplyTo(message, name.trim() || deviceId.slice(-10))
    if (reply)
      void replyCharacteristic
        .write(reply)
        .catch((error) => logDeviceEvent('COPD-RESP', 'answer-failed', error))
    const record = parseSpirometerFrame(message)
    if (!record || !hasMeasuredValues(record)) return
    const testStatus = record.isNewTest ? classifyTest(message.join()) : 'old'
    if (testStatus === 'doubled') return
    record.isNewTest = testStatus === 'new'
    latestRecord = record
    recordHistory = [record, ...recordHistory].slice(0, MAX_HISTORY_LENGTH)
    platform.events.emit('copdRecord', record)
  }

  async function subscribe(services: GattService[], session: DeviceSession): Promise<void> {
    const characteristics =
      services.find(({ uuid }) => uuid === SPIROMETER_SERVICE_UUID)?.characteristics ?? []
    const valuesCharacteristic = characteristics.find(({ canNotify }) => canNotify)
    if (!valuesCharacteristic) throw new WrongDeviceError('肺功能')
    const replyCharacteristic = characteristics.find(({ canWrite }) => canWrite) ?? valuesCharacteristic
    const readMessages = createMessageReader()
    const classifyTest = createTestClassifier()
    await valuesCharacteristic.listen((bytes) => {
      for (const message of readMessages(bytes))
        onMessage(message, replyCharacteristic, classifyTest, session)
    })
  }

  return {
    ...driver,
    getLatestData: () => latestRecord,
    getDataHistory: () => [...recordHistory],
    clearDataHistory() {
      recordHistory = []
    },
  }
}

export const copd: SpirometerDriver & ManagedDriver = createSpirometer()

exposeToConsole({
  __copd: () => ({ state: copd.getState(), dataHistory: copd.getDataHistory().length, scan: getScanStats() }),
})
