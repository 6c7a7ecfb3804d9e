/**
 * Driver for monitors with a manufacturer-specific channel, which starts measurements and reports their start and
 * failures. The standard drivers handle all other monitors.
 */
import { type GattCharacteristic, type GattService, platform } from '@/platform'
import { logDeviceEvent } from '../connection/diagnostics'
import { createDriver, type DeviceSession, type ManagedDriver, WrongDeviceError } from '../connection/driver'
import { sleep } from '../connection/timing'
import { emitReading } from '../emit-reading'
import { findCharacteristic, RECORD_ACCESS_CONTROL_POINT, toFullUuid } from '../gatt'
import { determineMeasurementTimes } from '../measurement-times'
import type { BloodPressureDriver, BpDeviceInfo } from '../types'
import {
  MAX_MEASUREMENT_MS,
  type MeasurementFailure,
  MIN_MEASUREMENT_MS,
  MONITOR_COMMANDS,
  parseBloodPressureFrame,
  parseMonitorNotice,
  toBloodPressureValues,
} from './frames'

export const BLOOD_PRESSURE_UUIDS = { service: toFullUuid(0x1810), measurement: toFullUuid(0x2a35) } as const
export const MONITOR_CHANNEL_UUIDS = {
  service: toFullUuid(0xfe60),
  command: '02feff01-6000-1000-8000-000000000000',
  notices: '02feff02-6000-1000-8000-000000000000',
} as const

/** After this time without a result, the measurement counts as failed. */
const RESULT_TIMEOUT_MS = 45_000
const MEASUREMENT_START_TIMEOUT_MS = 20_000
const MIN_MEASUREMENT_PAUSE_MS = 6_000
/** How long a result and a failure are shown. */
const RESULT_DISPLAY_MS = 8_000
const FAILURE_DISPLAY_MS = 10_000
/** If subscribing took longer than this after connecting, a measurement may have ended unnoticed. */
const LATE_SUBSCRIPTION_THRESHOLD_MS = 6_000
/** The subscription is repeated after this time without values, because some monitors accept it but send nothing. */
const RESUBSCRIBE_DELAY_MS = 12_000

/** The standard defines two bytes, but this monitor requires a third. */
const ALL_RECORDS_REQUEST = [...RECORD_ACCESS_CONTROL_POINT.all, 0] as const

type MeasurementProgress = Pick<
  BpDeviceInfo,
  'cmdState' | 'cmdMsg' | 'cmdFix' | 'errTag' | 'lastMeasureAt'
> & {
  /**
   * When the wait for a result ends or, after a start command, the wait for the measurement to start. 0 if nothing is
   * awaited.
   */
  timeoutAt: number
  failedAt: number
}

const IDLE_PROGRESS: MeasurementProgress = {
  cmdState: '',
  cmdMsg: '',
  cmdFix: '',
  errTag: '',
  lastMeasureAt: 0,
  timeoutAt: 0,
  failedAt: 0,
}

function createBloodPressureMonitor(): BloodPressureDriver & ManagedDriver {
  let progress = IDLE_PROGRESS
  let stateEndTimer: ReturnType<typeof setTimeout> | undefined
  let commandCharacteristic: GattCharacteristic | undefined
  let recordsCharacteristic: GattCharacteristic | undefined
  /** When the monitor was last asked for stored records, or 0. */
  let recordsRequestedAt = 0
  /** A measurement that the monitor has started and not finished. It is kept when the connection is lost. */
  let runningMeasurement: { session: DeviceSession; at: number } | undefined
  let resubscribeTimer: ReturnType<typeof setTimeout> | undefined
  /** ID of the monitor that rejected a repeated subscription. Another attempt would only cost the connection again. */
  let failedResubscribeDeviceId = ''

  const driver = createDriver({
    devType: 'YUWELL-BPM',
    status: 'yuwellBpStatus',
    subscribe,
    onStateChange() {
      if (!driver.getState().connected) {
        progress = IDLE_PROGRESS
        commandCharacteristic = undefined
        recordsCharacteristic = undefined
      }
      publishDeviceInfo()
    },
  })

  function getRunningState(now: number): BpDeviceInfo['runningState'] {
    if (progress.timeoutAt > now && progress.cmdState !== 'pending') return 'measuring'
    if (progress.failedAt + FAILURE_DISPLAY_MS > now) return 'failed'
    return progress.lastMeasureAt + RESULT_DISPLAY_MS > now ? 'measured' : 'standby'
  }

  function getDeviceInfo(): BpDeviceInfo {
    const { deviceId, name, battery, subscribed } = driver.getState()
    const { timeoutAt: _, failedAt: __, ...visibleProgress } = progress
    return {
      deviceId,
      name,
      battery,
      runningState: getRunningState(Date.now()),
      ...visibleProgress,
      connected: subscribed,
    }
  }

  /** Also schedules the next update, because states such as "measured" end after some time. */
  function publishDeviceInfo(): void {
    platform.events.emit('yuwellBpDeviceInfo', getDeviceInfo())
    const now = Date.now()
    const { timeoutAt, failedAt, lastMeasureAt } = progress
    const stateEndTimes = [timeoutAt, failedAt + FAILURE_DISPLAY_MS, lastMeasureAt + RESULT_DISPLAY_MS]
    const nextStateEndTime = Math.min(...stateEndTimes.filter((end) => end > now))
    clearTimeout(stateEndTimer)
    if (Number.isFinite(nextStateEndTime)) stateEndTimer = setTimeout(onStateEnd, nextStateEndTime - now)
  }

  function onStateEnd(): void {
    const hasTimedOut = progress.timeoutAt > 0 && progress.timeoutAt <= Date.now()
    if (!hasTimedOut) publishDeviceInfo()
    else if (progress.cmdState === 'pending') {
      updateProgress({
        cmdState: 'timeout',
        cmdMsg: '设备未开始测量',
        cmdFix: '请确认袖带已戴好，或按血压计上的测量键',
        timeoutAt: 0,
      })
    } else
      showFailure({ message: '测量未完成：未收到测量数据', fix: '请查看设备屏幕提示，重新测量', tag: '' })
  }

  function updateProgress(changes: Partial<MeasurementProgress>): void {
    progress = { ...progress, ...changes }
    publishDeviceInfo()
  }

  const showFailure = ({ message, fix, tag }: MeasurementFailure) =>
    updateProgress({
      cmdState: 'failed',
      cmdMsg: message,
      cmdFix: fix,
      errTag: tag,
      failedAt: Date.now(),
      timeoutAt: 0,
    })

  const findRunningMeasurement = ({ deviceId }: DeviceSession) =>
    runningMeasurement?.session.deviceId === deviceId ? runningMeasurement : undefined

  function onMeasurement(bytes: Uint8Array, session: DeviceSession, listeningSince: number): void {
    const frame = parseBloodPressureFrame(bytes)
    if (!frame) return
    const now = Date.now()
    const measurement = findRunningMeasurement(session)
    // A value that arrives earlier is a stored one: the monitor is still measuring.
    const endsRunningMeasurement = measurement !== undefined && now - measurement.at > MIN_MEASUREMENT_MS
    const measurementTimes = determineMeasurementTimes(session.deviceId, {
      message: bytes,
      clock: frame.clock,
      askedAt: Math.max(recordsRequestedAt, listeningSince),
      maxDuration: MAX_MEASUREMENT_MS,
      // After a request, the value may be a stored one.
      startedAt: endsRunningMeasurement && measurement.at > recordsRequestedAt ? measurement.at : undefined,
    })
    if (endsRunningMeasurement) runningMeasurement = undefined
    updateProgress({ ...IDLE_PROGRESS, cmdState: progress.cmdState && 'ok', lastMeasureAt: now })
    if (!measurementTimes) return
    const values = toBloodPressureValues(frame)
    const isNewResult = now - measurementTimes.measuredAt < RESULT_DISPLAY_MS
    if (isNewResult && frame.issues.length) {
      showFailure({ message: `测量异常：${frame.issues.join('、')}`, fix: '请按提示调整后重新测量', tag: '' })
    } else if (isNewResult && !values) showFailure({ message: '没有测得血压', fix: '请重新测量', tag: '' })
    if (values) emitReading('YUWELL-BPM', session, values, measurementTimes)
  }

  function onNotice(bytes: Uint8Array, session: DeviceSession): void {
    const notice = parseMonitorNotice(bytes)
    if (!notice) return
    if (notice === 'started') {
      const cmdState = progress.cmdState === 'pending' ? 'ok' : ''
      const now = Date.now()
      const isRepeatedNotice =
        runningMeasurement?.session === session && now - runningMeasurement.at < MAX_MEASUREMENT_MS
      if (!isRepeatedNotice) runningMeasurement = { session, at: now }
      updateProgress({ ...IDLE_PROGRESS, cmdState, timeoutAt: now + RESULT_TIMEOUT_MS })
    } else if (progress.cmdState === 'pending') {
      updateProgress({
        ...IDLE_PROGRESS,
        cmdState: 'nak',
        cmdMsg: '设备忙/未就绪',
        cmdFix: '请确认袖带已戴好后再试一次',
      })
    } else {
      runningMeasurement = undefined
      showFailure(notice)
    }
  }

  async function subscribe(services: GattService[], session: DeviceSession): Promise<void> {
    const measurementCharacteristic = findCharacteristic(
      services,
      BLOOD_PRESSURE_UUIDS.service,
      BLOOD_PRESSURE_UUIDS.measurement,
    )
    if (!measurementCharacteristic) throw new WrongDeviceError('血压')
    const listeningSince = Date.now()
    await measurementCharacteristic.listen((bytes) => {
      if (session.isOpen()) onMeasurement(bytes, session, listeningSince)
    })
    clearTimeout(resubscribeTimer)
    resubscribeTimer = setTimeout(
      () => resubscribeIfSilent(measurementCharacteristic, session),
      RESUBSCRIBE_DELAY_MS,
    )
    commandCharacteristic = findCharacteristic(
      services,
      MONITOR_CHANNEL_UUIDS.service,
      MONITOR_CHANNEL_UUIDS.command,
    )
    recordsCharacteristic = findCharacteristic(
      services,
      BLOOD_PRESSURE_UUIDS.service,
      RECORD_ACCESS_CONTROL_POINT.characteristic,
    )
    void subscribeAndRequestMissedResult(services, session).catch((error) =>
      logDeviceEvent('YUWELL-BPM', 'channel-failed', error),
    )
  }

  function resubscribeIfSilent(characteristic: GattCharacteristic, session: DeviceSession): void {
    const measurementEndTime = Math.max(
      progress.timeoutAt,
      (findRunningMeasurement(session)?.at ?? 0) + MAX_MEASUREMENT_MS,
    )
    if (!session.isOpen() || progress.lastMeasureAt || measurementEndTime > Date.now()) return
    if (failedResubscribeDeviceId === session.deviceId) return
    // The monitor may answer the new subscription with stored values.
    recordsRequestedAt = Date.now()
    void characteristic.listenAgain().catch(() => {
      failedResubscribeDeviceId = session.deviceId
      session.dropConnection()
    })
  }

  /**
   * Subscribes to the monitor's notices, and requests the result of a measurement that ended while the application
   * wasn't connected.
   */
  async function subscribeAndRequestMissedResult(
    services: GattService[],
    session: DeviceSession,
  ): Promise<void> {
    const wasSubscribedLate = Date.now() - session.connectedAt > LATE_SUBSCRIPTION_THRESHOLD_MS
    await findCharacteristic(services, MONITOR_CHANNEL_UUIDS.service, MONITOR_CHANNEL_UUIDS.notices)?.listen(
      (bytes) => {
        if (session.isOpen()) onNotice(bytes, session)
      },
    )
    await recordsCharacteristic?.listen(() => {})
    const measurement = findRunningMeasurement(session)
    // During a measurement, the last record would still be the previous resident's.
    if (measurement) await sleep(measurement.at + MAX_MEASUREMENT_MS - Date.now())
    const isResultMissing = measurement !== undefined && measurement === runningMeasurement
    if (!(wasSubscribedLate || isResultMissing) || !recordsCharacteristic || !session.isOpen()) return
    const { lastMeasureAt } = progress
    await requestRecords(RECORD_ACCESS_CONTROL_POINT.last)
    await sleep(3_000)
    if (session.isOpen() && progress.lastMeasureAt === lastMeasureAt)
      await requestRecords(ALL_RECORDS_REQUEST)
  }

  async function requestRecords(request: readonly number[]): Promise<void> {
    if (!recordsCharacteristic) throw new Error('血压计未连接，或不能读取历史记录')
    recordsRequestedAt = Date.now()
    await recordsCharacteristic.write(request)
  }

  async function sendCommand(bytes: readonly number[]): Promise<void> {
    if (!driver.isConnected()) throw new Error('设备未连接')
    if (!commandCharacteristic) throw new Error('设备不支持远程测量，请按血压计上的测量键')
    await commandCharacteristic.write(bytes)
  }

  async function startMeasure(): Promise<void> {
    const now = Date.now()
    if (now - progress.lastMeasureAt < MIN_MEASUREMENT_PAUSE_MS)
      throw new Error('上一次测量刚结束，请等待几秒后再试')
    if (progress.cmdState === 'pending') throw new Error('正在等待设备开始测量，请稍候')
    if (progress.timeoutAt > now) throw new Error('测量中，请稍候')
    await sendCommand(MONITOR_COMMANDS.start)
    updateProgress({
      ...IDLE_PROGRESS,
      cmdState: 'pending',
      cmdMsg: '指令已发送，等待设备开始测量…',
      timeoutAt: Date.now() + MEASUREMENT_START_TIMEOUT_MS,
    })
  }

  return {
    ...driver,
    getDeviceInfo,
    startMeasure,
    stopMeasure: () => sendCommand(MONITOR_COMMANDS.stop),
    pullHistory: () => requestRecords(ALL_RECORDS_REQUEST),
  }
}

export const bp: BloodPressureDriver & ManagedDriver = createBloodPressureMonitor()
