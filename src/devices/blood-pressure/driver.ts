/**
 * The monitor with a channel of its own: it tells when it starts measuring, why it failed, and what it has stored.
 * Other monitors are among the standard devices.
 */
import { type GattCharacteristic, type GattService, platform } from '@/platform'
import { findCharacteristic, RECORD_ACCESS_CONTROL_POINT, toFullUuid } from '../gatt'
import { logDeviceEvent } from '../link/diagnostics'
import { createDriver, type ManagedDriver, type Session, WrongDeviceError } from '../link/driver'
import { sleep } from '../link/timing'
import { emitReading } from '../report'
import { findMeasurementTimes } from '../times'
import type { BloodPressureDriver, BpDeviceInfo } from '../types'
import {
  type Failure,
  LONGEST_MEASUREMENT_MS,
  MONITOR_COMMANDS,
  parseMonitorNotice,
  parsePressureFrame,
  SHORTEST_MEASUREMENT_MS,
  toPressureValues,
} from './frames'

export const BLOOD_PRESSURE_UUIDS = { service: toFullUuid(0x1810), measurement: toFullUuid(0x2a35) } as const
export const MONITOR_CHANNEL_UUIDS = {
  service: toFullUuid(0xfe60),
  command: '02feff01-6000-1000-8000-000000000000',
  notices: '02feff02-6000-1000-8000-000000000000',
} as const

/** People are told by then that no result has come. */
const RESULT_MS = 45_000
const START_MS = 20_000
const BETWEEN_MEASUREMENTS_MS = 6_000
/** How long people are told of a result, and of a failure. */
const SHOW_RESULT_MS = 8_000
const SHOW_FAILURE_MS = 10_000
/** A measurement may have ended while the monitor was connected and we weren't listening yet. */
const LATE_MS = 6_000
/** Some monitors agree to report and don't, until they are told once more. */
const SILENT_MS = 12_000

/** By the standard two bytes would do, but this monitor wants a third. */
const ALL_RECORDS = [...RECORD_ACCESS_CONTROL_POINT.all, 0] as const

type Progress = Pick<BpDeviceInfo, 'cmdState' | 'cmdMsg' | 'cmdFix' | 'errTag' | 'lastMeasureAt'> & {
  /** Until then the monitor owes us a result or, after a command, its start. */
  owesUntil: number
  failedAt: number
}

const AT_REST: Progress = {
  cmdState: '',
  cmdMsg: '',
  cmdFix: '',
  errTag: '',
  lastMeasureAt: 0,
  owesUntil: 0,
  failedAt: 0,
}

function createMonitor(): BloodPressureDriver & ManagedDriver {
  let progress = AT_REST
  let timer: ReturnType<typeof setTimeout> | undefined
  let command: GattCharacteristic | undefined
  let records: GattCharacteristic | undefined
  /** When the monitor was last asked for what it has stored; 0 when it hasn't been. */
  let recalledAt = 0
  /** The monitor has said that it begins, and hasn't told the result yet. Holds also when the link is lost. */
  let begun: { session: Session; at: number } | undefined
  let silence: ReturnType<typeof setTimeout> | undefined
  /** The monitor that can't be told twice, and would lose its link again and again. */
  let refusing = ''

  const driver = createDriver({
    devType: 'YUWELL-BPM',
    status: 'yuwellBpStatus',
    subscribe,
    changed() {
      if (!driver.getState().connected) {
        progress = AT_REST
        command = undefined
        records = undefined
      }
      publish()
    },
  })

  /* ---- what people are told ---- */

  function runningState(now: number): BpDeviceInfo['runningState'] {
    if (progress.owesUntil > now && progress.cmdState !== 'pending') return 'measuring'
    if (progress.failedAt + SHOW_FAILURE_MS > now) return 'failed'
    return progress.lastMeasureAt + SHOW_RESULT_MS > now ? 'measured' : 'standby'
  }

  function getDeviceInfo(): BpDeviceInfo {
    const { deviceId, name, battery, subscribed } = driver.getState()
    const { owesUntil: _, failedAt: __, ...shown } = progress
    return {
      deviceId,
      name,
      battery,
      runningState: runningState(Date.now()),
      ...shown,
      connected: subscribed,
    }
  }

  /** States end by themselves, so the next end is waited for. */
  function publish(): void {
    platform.events.emit('yuwellBpDeviceInfo', getDeviceInfo())
    const now = Date.now()
    const { owesUntil, failedAt, lastMeasureAt } = progress
    const ends = [owesUntil, failedAt + SHOW_FAILURE_MS, lastMeasureAt + SHOW_RESULT_MS]
    const next = Math.min(...ends.filter((end) => end > now))
    clearTimeout(timer)
    if (Number.isFinite(next)) timer = setTimeout(passTime, next - now)
  }

  function passTime(): void {
    const isOver = progress.owesUntil > 0 && progress.owesUntil <= Date.now()
    if (!isOver) publish()
    else if (progress.cmdState === 'pending') {
      update({
        cmdState: 'timeout',
        cmdMsg: '设备未开始测量',
        cmdFix: '请确认袖带已戴好，或按血压计上的测量键',
        owesUntil: 0,
      })
    } else fail({ message: '测量未完成：未收到测量数据', fix: '请查看设备屏幕提示，重新测量', tag: '' })
  }

  function update(changes: Partial<Progress>): void {
    progress = { ...progress, ...changes }
    publish()
  }

  const fail = ({ message, fix, tag }: Failure) =>
    update({
      cmdState: 'failed',
      cmdMsg: message,
      cmdFix: fix,
      errTag: tag,
      failedAt: Date.now(),
      owesUntil: 0,
    })

  /* ---- what the monitor tells ---- */

  const findBegun = ({ deviceId }: Session) => (begun?.session.deviceId === deviceId ? begun : undefined)

  function takeMeasurement(bytes: Uint8Array, session: Session, listeningSince: number): void {
    const frame = parsePressureFrame(bytes)
    if (!frame) return
    const now = Date.now()
    const owed = findBegun(session)
    // What comes sooner was stored, and the monitor still measures.
    const isResult = owed !== undefined && now - owed.at > SHORTEST_MEASUREMENT_MS
    const times = findMeasurementTimes(session.deviceId, {
      message: bytes,
      clock: frame.clock,
      askedAt: Math.max(recalledAt, listeningSince),
      takes: LONGEST_MEASUREMENT_MS,
      // What it was asked for may have been stored, too.
      startedAt: isResult && owed.at > recalledAt ? owed.at : undefined,
    })
    if (isResult) begun = undefined
    update({ ...AT_REST, cmdState: progress.cmdState && 'ok', lastMeasureAt: now })
    if (!times) return
    const values = toPressureValues(frame)
    const isNew = now - times.measuredAt < SHOW_RESULT_MS
    if (isNew && frame.issues.length) {
      fail({ message: `测量异常：${frame.issues.join('、')}`, fix: '请按提示调整后重新测量', tag: '' })
    } else if (isNew && !values) fail({ message: '没有测得血压', fix: '请重新测量', tag: '' })
    if (values) emitReading('YUWELL-BPM', session, values, times)
  }

  function takeNotice(bytes: Uint8Array, session: Session): void {
    const notice = parseMonitorNotice(bytes)
    if (!notice) return
    if (notice === 'started') {
      const cmdState = progress.cmdState === 'pending' ? 'ok' : ''
      const at = Date.now()
      const isSaidTwice = begun?.session === session && at - begun.at < LONGEST_MEASUREMENT_MS
      if (!isSaidTwice) begun = { session, at }
      update({ ...AT_REST, cmdState, owesUntil: at + RESULT_MS })
    } else if (progress.cmdState === 'pending') {
      update({
        ...AT_REST,
        cmdState: 'nak',
        cmdMsg: '设备忙/未就绪',
        cmdFix: '请确认袖带已戴好后再试一次',
      })
    } else {
      begun = undefined
      fail(notice)
    }
  }

  async function subscribe(services: GattService[], session: Session): Promise<void> {
    const measurement = findCharacteristic(
      services,
      BLOOD_PRESSURE_UUIDS.service,
      BLOOD_PRESSURE_UUIDS.measurement,
    )
    if (!measurement) throw new WrongDeviceError('血压')
    const listeningSince = Date.now()
    await measurement.listen((bytes) => {
      if (session.isOpen()) takeMeasurement(bytes, session, listeningSince)
    })
    clearTimeout(silence)
    silence = setTimeout(() => breakSilence(measurement, session), SILENT_MS)
    command = findCharacteristic(services, MONITOR_CHANNEL_UUIDS.service, MONITOR_CHANNEL_UUIDS.command)
    records = findCharacteristic(
      services,
      BLOOD_PRESSURE_UUIDS.service,
      RECORD_ACCESS_CONTROL_POINT.characteristic,
    )
    void followUp(services, session).catch((error) => logDeviceEvent('YUWELL-BPM', 'channel-failed', error))
  }

  function breakSilence(measurement: GattCharacteristic, session: Session): void {
    const measuresUntil = Math.max(progress.owesUntil, (findBegun(session)?.at ?? 0) + LONGEST_MEASUREMENT_MS)
    if (!session.isOpen() || progress.lastMeasureAt || measuresUntil > Date.now()) return
    if (refusing === session.deviceId) return
    // What it tells at once may have been stored.
    recalledAt = Date.now()
    void measurement.listenAgain().catch(() => {
      refusing = session.deviceId
      session.lose()
    })
  }

  /**
   * The monitor measures without this, too. What it may have measured while nobody listened, it tells when it is asked.
   */
  async function followUp(services: GattService[], session: Session): Promise<void> {
    const isLate = Date.now() - session.connectedAt > LATE_MS
    await findCharacteristic(services, MONITOR_CHANNEL_UUIDS.service, MONITOR_CHANNEL_UUIDS.notices)?.listen(
      (bytes) => {
        if (session.isOpen()) takeNotice(bytes, session)
      },
    )
    await records?.listen(() => {})
    const owed = findBegun(session)
    // Asked while it measures, it would tell the resident before.
    if (owed) await sleep(owed.at + LONGEST_MEASUREMENT_MS - Date.now())
    const isOwed = owed !== undefined && owed === begun
    if (!(isLate || isOwed) || !records || !session.isOpen()) return
    const { lastMeasureAt } = progress
    await recall(RECORD_ACCESS_CONTROL_POINT.last)
    await sleep(3_000)
    if (session.isOpen() && progress.lastMeasureAt === lastMeasureAt) await recall(ALL_RECORDS)
  }

  /* ---- what the monitor is told ---- */

  async function recall(request: readonly number[]): Promise<void> {
    if (!records) throw new Error('血压计未连接，或不能读取历史记录')
    recalledAt = Date.now()
    await records.write(request)
  }

  async function send(bytes: readonly number[]): Promise<void> {
    if (!driver.isConnected()) throw new Error('设备未连接')
    if (!command) throw new Error('设备不支持远程测量，请按血压计上的测量键')
    await command.write(bytes)
  }

  async function startMeasure(): Promise<void> {
    const now = Date.now()
    if (now - progress.lastMeasureAt < BETWEEN_MEASUREMENTS_MS)
      throw new Error('上一次测量刚结束，请等待几秒后再试')
    if (progress.cmdState === 'pending') throw new Error('正在等待设备开始测量，请稍候')
    if (progress.owesUntil > now) throw new Error('测量中，请稍候')
    await send(MONITOR_COMMANDS.start)
    update({
      ...AT_REST,
      cmdState: 'pending',
      cmdMsg: '指令已发送，等待设备开始测量…',
      owesUntil: Date.now() + START_MS,
    })
  }

  return {
    ...driver,
    getDeviceInfo,
    startMeasure,
    stopMeasure: () => send(MONITOR_COMMANDS.stop),
    pullHistory: () => recall(ALL_RECORDS),
  }
}

export const bp: BloodPressureDriver & ManagedDriver = createMonitor()
