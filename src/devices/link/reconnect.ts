/** Keeps a bound device connected: devices are switched off between measurements, carried away and brought back. */
import { type BluetoothPeripheral, platform } from '@/platform'
import { findBoundDevice, readBindList, setBoundDevice } from '../bind-list'
import { logDeviceEvent } from './diagnostics'
import { type ManagedDriver, WrongDeviceError } from './driver'
import { scan, waitForChoice } from './scan'
import { withTimeout } from './timing'

export interface ReconnectPolicy {
  /** Names of devices that may stand in for the bound one when it isn't there. */
  brand?: RegExp
  /** How long a search lasts while a page takes the device's readings. */
  pageScan: number
  /** After so many searches in vain, an open page searches less often. */
  pageMisses: number
  /** Is looked for only while a page takes its readings or the doctor wants it. */
  onDemand?: boolean
}

const SCAN_MS = 5_000
const SCAN_AFTER_LOSS_MS = 8_000

/** Pauses between searches, in ms; the last one repeats. */
const AFTER_LOSS = [1_000, 1_500, 2_000, 3_000] as const
const PAGE_IS_OPEN = [8_000, 15_000, 30_000, 60_000] as const
const NOBODY_WAITS = [30_000, 60_000, 120_000] as const
const EAGER_MS = 1_000
/** After so many long searches that heard nothing at all, the device is probably switched off. */
const SILENT_SCANS = 2
const EAGER_BUT_SILENT_MS = 10_000

/** Asking for it costs nothing, and browsers don't tell by themselves when it is back. */
const BLUETOOTH_OFF_MS = 3_000
/** The browser answers at once or not at all. */
const BROWSER_MS = 3_000

const AFTER_LOSS_FOR_MS = 8_000
const WANTED_FOR_MS = 3 * 60_000
const NOBODY_WAITS_FOR_MS = 10 * 60_000
const START_MS = 1_500
const PAGE_CHANGE_MS = 250

const after = (pauses: readonly number[], tries: number) => pauses[Math.min(tries, pauses.length - 1)]!

export type Reconnect = ReturnType<typeof createReconnect>

export function createReconnect(driver: ManagedDriver, policy: ReconnectPolicy) {
  const { devType, connection, setStatusDetail } = driver
  let started = false
  let isRunning = false
  /** The device was asked for, or lost, while an earlier attempt was still waiting for its end. */
  let runAgain = false
  let retry: ReturnType<typeof setTimeout> | undefined
  let pageChange: ReturnType<typeof setTimeout> | undefined
  let search = new AbortController()

  let pageActive = false
  /** When the doctor asked for the device, when it was lost, since when nobody waits for it: 0 when it isn't so. */
  let wantedSince = 0
  let lostAt = 0
  let idleSince = 0
  /** Some devices go again and again before they have measured anything: these aren't lost, but busy elsewhere. */
  let hasWorked = true

  let tries = 0
  let triesAfterLoss = 0
  let pageMisses = 0
  let silentScans = 0

  const isJustLost = () => Date.now() - lostAt < AFTER_LOSS_FOR_MS

  /** For a few seconds after that it is expected back at any moment. */
  function lose(at: number): void {
    lostAt = at
    connection.update({ justLost: at > 0 })
  }

  const isLookedFor = () => Boolean(wantedSince) || pageActive || !policy.onDemand

  function want(since: number): void {
    wantedSince = since
    connection.update({ retryMode: since > 0 })
  }

  /** Depends on who is waiting for the device; nothing when it is time to give up. */
  function nextPause(): { ms: number; text?: string } | undefined {
    const now = Date.now()
    const told = (ms: number) => ({ ms, text: `未连接，${ms / 1000}s 后重试` })
    if (isJustLost()) return { ms: after(AFTER_LOSS, triesAfterLoss++) }
    lose(0)
    if (wantedSince && now - wantedSince > WANTED_FOR_MS) {
      want(0)
      setStatusDetail('未连接，后台继续重试')
    }
    if (wantedSince || (pageActive && pageMisses < policy.pageMisses)) {
      return silentScans < SILENT_SCANS ? { ms: EAGER_MS, text: '正在搜索设备…' } : told(EAGER_BUT_SILENT_MS)
    }
    if (pageActive) return { ms: after(PAGE_IS_OPEN, tries++) }
    idleSince ||= now
    if (policy.onDemand || now - idleSince > NOBODY_WAITS_FOR_MS) return undefined
    return told(after(NOBODY_WAITS, tries++))
  }

  function schedule(): void {
    clearTimeout(retry)
    const pause = nextPause()
    if (pause) retry = setTimeout(attemptReconnect, pause.ms)
    const text = pause ? pause.text : '未连接'
    if (text) setStatusDetail(text)
  }

  function succeed(): void {
    hasWorked = true
    tries = triesAfterLoss = pageMisses = silentScans = idleSince = 0
    lose(0)
    want(0)
    setStatusDetail('已连接')
  }

  function fail(text: string, wasThere: boolean): void {
    if (!wasThere) {
      if (pageActive) pageMisses++
      tries = pageMisses === policy.pageMisses ? 0 : 1
    }
    setStatusDetail(text)
    schedule()
  }

  /** Trying again would change nothing. */
  function giveUp(text: string): void {
    lose(0)
    want(0)
    setStatusDetail(text)
  }

  /** The bound device, or one of its brand when only that is there. */
  async function find(
    bound: BluetoothPeripheral,
  ): Promise<{ target?: BluetoothPeripheral; isThere: boolean }> {
    const timeout = isJustLost() ? SCAN_AFTER_LOSS_MS : pageActive ? policy.pageScan : SCAN_MS
    const isBest = ({ id }: BluetoothPeripheral) => id === bound.id
    // One maker's devices of different kinds have similar names.
    const taken = readBindList().map(({ bleMac }) => bleMac)
    const isWanted = (device: BluetoothPeripheral) =>
      isBest(device) || (Boolean(policy.brand?.test(device.name)) && !taken.includes(device.id))
    setStatusDetail('正在搜索设备…')
    connection.update({ scanning: true })
    const heard = await scan({ timeout, isWanted, isBest, signal: search.signal }).finally(() =>
      connection.update({ scanning: false }),
    )
    // This browser can't hear devices. Connecting will tell.
    if (!heard) return { target: bound, isThere: false }
    const target = heard.find(isBest) ?? heard[0]
    if (target) silentScans = 0
    else if (timeout >= SCAN_AFTER_LOSS_MS) silentScans++
    if (target) return { target, isThere: true }
    // Some devices can be connected although they aren't heard.
    return { target: silentScans >= SILENT_SCANS ? bound : undefined, isThere: false }
  }

  async function reach(bound: BluetoothPeripheral): Promise<void> {
    await waitForChoice()
    const { bluetooth } = platform
    const asked = Promise.all([bluetooth.state(), bluetooth.chosen()])
    const [state, chosen] = await withTimeout(BROWSER_MS, asked, '浏览器没有回应')
    if (search.signal.aborted) return
    if (state === 'unsupported') return giveUp('此浏览器不支持蓝牙设备')
    if (state === 'off') {
      lose(0)
      clearTimeout(retry)
      retry = setTimeout(attemptReconnect, BLUETOOTH_OFF_MS)
      return setStatusDetail('蓝牙未打开，请先打开蓝牙')
    }
    if (!chosen.some(({ id }) => id === bound.id)) return giveUp('请点“重连”，再选择一次设备')

    const { target, isThere } = await find(bound)
    if (search.signal.aborted) return
    if (!target) return fail('未发现设备，等待重试', false)
    setStatusDetail('连接中…')
    try {
      if (!(await driver.connect(target.id, target.name || bound.name))) return
    } catch (error) {
      logDeviceEvent(devType, 'failed', error)
      if (search.signal.aborted) return setStatusDetail('未连接')
      if (error instanceof WrongDeviceError && target.id === bound.id) return giveUp(error.message)
      return fail('连接失败，准备重试', isThere)
    }
    if (target.id !== bound.id) setBoundDevice(devType, target)
    succeed()
  }

  /** Runs at the latest after the search that is under way. */
  async function attemptReconnect(): Promise<void> {
    const row = findBoundDevice(devType)
    if (!started || !row || !isLookedFor() || driver.isConnected()) return
    if (isRunning) {
      runAgain = true
      return
    }
    clearTimeout(retry)
    isRunning = true
    search = new AbortController()
    try {
      await reach({ id: row.bleMac, name: row.name ?? '' })
    } catch (error) {
      logDeviceEvent(devType, 'failed', error)
      fail('连接失败，准备重试', true)
    } finally {
      isRunning = false
    }
    if (!runAgain) return
    runAgain = false
    void attemptReconnect()
  }

  function onDisconnected(): void {
    if (hasWorked) {
      lose(Date.now())
      tries = triesAfterLoss = 0
    } else if (!isJustLost()) pageMisses++
    hasWorked = false
    setStatusDetail(isLookedFor() ? '设备已断开，正在重连…' : '未连接')
    if (isLookedFor()) schedule()
    else lose(0)
  }

  function stopSearching(): void {
    lose(0)
    want(0)
    runAgain = false
    clearTimeout(retry)
    search.abort()
    tries = triesAfterLoss = 0
  }

  /** A link that is up stays. */
  function stopForcedRetry(text = '已停止自动连接'): void {
    stopSearching()
    // The page that is open may still want it, but nobody looks for it.
    connection.update({ pageActive: false })
    if (driver.getState().connecting) driver.disconnect()
    if (!driver.getState().connected) setStatusDetail(text)
  }

  return {
    stopForcedRetry,

    start(): void {
      started = true
      driver.setOnDisconnected(onDisconnected)
      setTimeout(attemptReconnect, START_MS)
    },

    /** The doctor wants the device: it is looked for without long pauses, for a few minutes. */
    onReconnectRequest(): void {
      if (driver.isConnected()) return
      connection.update({ pageActive })
      want(Date.now())
      tries = triesAfterLoss = idleSince = 0
      if (!isRunning) setStatusDetail('连接中…')
      void attemptReconnect()
    },

    /** The application is in front again. */
    onAppShow(): void {
      idleSince = 0
      void attemptReconnect()
    },

    /** Pages change in quick succession, and only the last one counts. */
    setPageActive(active: boolean): void {
      pageActive = active
      pageMisses = 0
      connection.update({ pageActive })
      clearTimeout(pageChange)
      pageChange = setTimeout(() => {
        idleSince = 0
        if (driver.isConnected()) return
        if (active) return void attemptReconnect()
        stopSearching()
        if (findBoundDevice(devType)) schedule()
      }, PAGE_CHANGE_MS)
    },
  }
}
