/** Keeps a bound device connected, even if it is switched off between measurements or carried away. */
import { type BluetoothPeripheral, platform } from '@/platform'
import { findBoundDevice, readBindList, setBoundDevice } from '../bind-list'
import { logDeviceEvent } from './diagnostics'
import { type ManagedDriver, WrongDeviceError } from './driver'
import { scanForDevices, waitForDialogToClose } from './scan'
import { withTimeout } from './timing'

export interface ReconnectPolicy {
  /** Names of devices that may replace the bound one if it isn't found. */
  brand?: RegExp
  /** How long a search lasts while a page uses the device's readings, in ms. */
  pageScanMs: number
  /** After this many failed searches, the device is searched for less often while the page is open. */
  pageMissLimit: number
  /** The device is searched for only while a page or the doctor needs it. */
  onDemand?: boolean
}

const SCAN_DURATION_MS = 5_000
const SCAN_AFTER_LOSS_DURATION_MS = 8_000

/** Pauses between searches. The last one repeats. */
const SEARCH_PAUSES_AFTER_LOSS_MS = [1_000, 1_500, 2_000, 3_000] as const
const PAGE_SEARCH_PAUSES_MS = [8_000, 15_000, 30_000, 60_000] as const
const BACKGROUND_SEARCH_PAUSES_MS = [30_000, 60_000, 120_000] as const
/** Used while the doctor or a page is waiting for the device. */
const URGENT_SEARCH_PAUSE_MS = 1_000
/** After this many long searches that found nothing, the device is probably switched off. */
const EMPTY_SCAN_LIMIT = 2
const PAUSE_AFTER_EMPTY_SCANS_MS = 10_000

/** Interval for checking whether a device without Bluetooth has it now: some PCs have a separate adapter. */
const BLUETOOTH_CHECK_INTERVAL_MS = 3_000
/** A browser says at once whether there is Bluetooth and which devices it remembers, or it never replies. */
const BROWSER_TIMEOUT_MS = 3_000

export const NO_BLUETOOTH_TEXT = '本机没有蓝牙'

/** After a lost connection, searches follow each other quickly for this time. */
const JUST_LOST_PERIOD_MS = 8_000
/** If the doctor asks for the device, searches follow each other quickly for this time. */
const FORCED_RETRY_PERIOD_MS = 3 * 60_000
/** Searches end when neither a page nor the doctor has needed the device for this time. */
const BACKGROUND_RETRY_PERIOD_MS = 10 * 60_000

const FIRST_SEARCH_DELAY_MS = 1_500
const PAGE_CHANGE_DELAY_MS = 250

const getPause = (pauses: readonly number[], index: number) => pauses[Math.min(index, pauses.length - 1)]!

export type Reconnector = ReturnType<typeof createReconnector>

export function createReconnector(driver: ManagedDriver, policy: ReconnectPolicy) {
  const { devType, connectionState, setStatusDetail } = driver
  let isStarted = false
  let isReconnecting = false
  /** Set when the device is requested or lost during a running attempt, so that another one follows. */
  let shouldReconnectAgain = false
  let retryTimer: ReturnType<typeof setTimeout> | undefined
  let pageChangeTimer: ReturnType<typeof setTimeout> | undefined
  let searchAbortController = new AbortController()

  let isPageActive = false
  /** When the doctor asked for the device, or 0. */
  let forcedRetrySince = 0
  /** When the connection was lost, or 0. */
  let connectionLostAt = 0
  /** Since when neither a page nor the doctor has needed the device, or 0. */
  let idleSince = 0
  /**
   * False from a lost connection until the device is ready again. If it disconnects in between, it doesn't count as just
   * lost, and the pauses grow.
   */
  let hasConnectedSinceLoss = true

  /** The next pause in `PAGE_SEARCH_PAUSES_MS` or `BACKGROUND_SEARCH_PAUSES_MS`. */
  let searchPauseIndex = 0
  let searchPauseIndexAfterLoss = 0
  /** Number of failed searches while a page needs the device. */
  let pageMissCount = 0
  let emptyScanCount = 0

  const isJustLost = () => Date.now() - connectionLostAt < JUST_LOST_PERIOD_MS

  /** Sets when the connection was lost. For some seconds after that, searches follow each other quickly. */
  function setConnectionLostAt(time: number): void {
    connectionLostAt = time
    connectionState.update({ justLost: time > 0 })
  }

  const shouldSearch = () => Boolean(forcedRetrySince) || isPageActive || !policy.onDemand

  function setForcedRetrySince(time: number): void {
    forcedRetrySince = time
    connectionState.update({ retryMode: time > 0 })
  }

  /**
   * Returns the pause before the next search, which depends on who needs the device. Returns undefined to stop
   * searching.
   */
  function getNextSearchPause(): { ms: number; text?: string } | undefined {
    const now = Date.now()
    const createPauseWithText = (ms: number) => ({ ms, text: `未连接，${ms / 1000}s 后重试` })
    if (isJustLost()) return { ms: getPause(SEARCH_PAUSES_AFTER_LOSS_MS, searchPauseIndexAfterLoss++) }
    setConnectionLostAt(0)
    if (forcedRetrySince && now - forcedRetrySince > FORCED_RETRY_PERIOD_MS) {
      setForcedRetrySince(0)
      setStatusDetail('未连接，后台继续重试')
    }
    if (forcedRetrySince || (isPageActive && pageMissCount < policy.pageMissLimit)) {
      return emptyScanCount < EMPTY_SCAN_LIMIT
        ? { ms: URGENT_SEARCH_PAUSE_MS, text: '正在搜索设备…' }
        : createPauseWithText(PAUSE_AFTER_EMPTY_SCANS_MS)
    }
    if (isPageActive) return { ms: getPause(PAGE_SEARCH_PAUSES_MS, searchPauseIndex++) }
    idleSince ||= now
    if (policy.onDemand || now - idleSince > BACKGROUND_RETRY_PERIOD_MS) return undefined
    return createPauseWithText(getPause(BACKGROUND_SEARCH_PAUSES_MS, searchPauseIndex++))
  }

  function scheduleRetry(): void {
    clearTimeout(retryTimer)
    const pause = getNextSearchPause()
    if (pause) retryTimer = setTimeout(attemptReconnect, pause.ms)
    const text = pause ? pause.text : '未连接'
    if (text) setStatusDetail(text)
  }

  function onConnected(): void {
    hasConnectedSinceLoss = true
    searchPauseIndex = searchPauseIndexAfterLoss = pageMissCount = emptyScanCount = idleSince = 0
    setConnectionLostAt(0)
    setForcedRetrySince(0)
    setStatusDetail('已连接')
  }

  function onAttemptFailed(text: string, wasFound: boolean): void {
    if (!wasFound) {
      if (isPageActive) pageMissCount++
      // The pauses grow only if connecting fails, not while the device is away.
      searchPauseIndex = pageMissCount === policy.pageMissLimit ? 0 : 1
    }
    setStatusDetail(text)
    scheduleRetry()
  }

  /** Shows a problem that another attempt can't solve, and schedules none. */
  function stopRetrying(text: string): void {
    setConnectionLostAt(0)
    setForcedRetrySince(0)
    setStatusDetail(text)
  }

  /** Searches for the bound device. Returns another one of the brand if only that is nearby. */
  async function findDeviceToConnect(
    boundDevice: BluetoothPeripheral,
  ): Promise<{ target?: BluetoothPeripheral; wasFound: boolean }> {
    const scanDurationMs = isJustLost()
      ? SCAN_AFTER_LOSS_DURATION_MS
      : isPageActive
        ? policy.pageScanMs
        : SCAN_DURATION_MS
    const isBoundDevice = ({ id }: BluetoothPeripheral) => id === boundDevice.id
    // Excludes devices that are bound under another type: one brand's devices have similar names.
    const boundDeviceIds = readBindList().map(({ bleMac }) => bleMac)
    const isCandidate = (device: BluetoothPeripheral) =>
      isBoundDevice(device) ||
      (Boolean(policy.brand?.test(device.name)) && !boundDeviceIds.includes(device.id))
    setStatusDetail('正在搜索设备…')
    connectionState.update({ scanning: true })
    const candidates = await scanForDevices({
      timeout: scanDurationMs,
      isWanted: isCandidate,
      isBest: isBoundDevice,
      signal: searchAbortController.signal,
    }).finally(() => connectionState.update({ scanning: false }))
    // The browser can't search, so only the attempt to connect shows whether the device is there.
    if (!candidates) return { target: boundDevice, wasFound: false }
    const target = candidates.find(isBoundDevice) ?? candidates[0]
    if (target) emptyScanCount = 0
    else if (scanDurationMs >= SCAN_AFTER_LOSS_DURATION_MS) emptyScanCount++
    if (target) return { target, wasFound: true }
    // Some devices can be connected although no search finds them.
    return { target: emptyScanCount >= EMPTY_SCAN_LIMIT ? boundDevice : undefined, wasFound: false }
  }

  async function findAndConnect(boundDevice: BluetoothPeripheral): Promise<void> {
    await waitForDialogToClose()
    const { bluetooth } = platform
    const whenBrowserReplied = Promise.all([bluetooth.state(), bluetooth.chosen()])
    const [bluetoothState, rememberedDevices] = await withTimeout(
      BROWSER_TIMEOUT_MS,
      whenBrowserReplied,
      '浏览器没有回应',
    )
    if (searchAbortController.signal.aborted) return
    if (bluetoothState === 'unsupported') return stopRetrying('此浏览器不支持蓝牙设备')
    if (bluetoothState === 'off') {
      setConnectionLostAt(0)
      clearTimeout(retryTimer)
      retryTimer = setTimeout(attemptReconnect, BLUETOOTH_CHECK_INTERVAL_MS)
      return setStatusDetail(NO_BLUETOOTH_TEXT)
    }
    if (!rememberedDevices.some(({ id }) => id === boundDevice.id))
      return stopRetrying('请点“重连”，再选择一次设备')

    const { target, wasFound } = await findDeviceToConnect(boundDevice)
    if (searchAbortController.signal.aborted) return
    if (!target) return onAttemptFailed('未发现设备，等待重试', false)
    setStatusDetail('连接中…')
    try {
      if (!(await driver.connect(target.id, target.name || boundDevice.name))) return
    } catch (error) {
      logDeviceEvent(devType, 'failed', error)
      if (searchAbortController.signal.aborted) return setStatusDetail('未连接')
      if (error instanceof WrongDeviceError && target.id === boundDevice.id)
        return stopRetrying(error.message)
      return onAttemptFailed('连接失败，准备重试', wasFound)
    }
    if (target.id !== boundDevice.id) setBoundDevice(devType, target)
    onConnected()
  }

  /** Searches for the bound device and connects it. If an attempt is already running, the next one follows it. */
  async function attemptReconnect(): Promise<void> {
    const boundDevice = findBoundDevice(devType)
    if (!isStarted || !boundDevice || !shouldSearch() || driver.isConnected()) return
    if (isReconnecting) {
      shouldReconnectAgain = true
      return
    }
    clearTimeout(retryTimer)
    isReconnecting = true
    searchAbortController = new AbortController()
    try {
      await findAndConnect({ id: boundDevice.bleMac, name: boundDevice.name ?? '' })
    } catch (error) {
      logDeviceEvent(devType, 'failed', error)
      onAttemptFailed('连接失败，准备重试', true)
    } finally {
      isReconnecting = false
    }
    if (!shouldReconnectAgain) return
    shouldReconnectAgain = false
    void attemptReconnect()
  }

  function onDisconnected(): void {
    if (hasConnectedSinceLoss) {
      setConnectionLostAt(Date.now())
      searchPauseIndex = searchPauseIndexAfterLoss = 0
    } else if (!isJustLost()) pageMissCount++
    hasConnectedSinceLoss = false
    setStatusDetail(shouldSearch() ? '设备已断开，正在重连…' : '未连接')
    if (shouldSearch()) scheduleRetry()
    else setConnectionLostAt(0)
  }

  function stopSearching(): void {
    setConnectionLostAt(0)
    setForcedRetrySince(0)
    shouldReconnectAgain = false
    clearTimeout(retryTimer)
    searchAbortController.abort()
    searchPauseIndex = searchPauseIndexAfterLoss = 0
  }

  /** Stops searching and connecting. An established connection stays open. */
  function stopForcedRetry(text = '已停止自动连接'): void {
    stopSearching()
    // Nothing searches for the device any more, so it is shown as disconnected, even if the open page needs it.
    connectionState.update({ pageActive: false })
    if (driver.getState().connecting) driver.disconnect()
    if (!driver.getState().connected) setStatusDetail(text)
  }

  return {
    stopForcedRetry,

    start(): void {
      isStarted = true
      driver.setOnDisconnected(onDisconnected)
      setTimeout(attemptReconnect, FIRST_SEARCH_DELAY_MS)
    },

    /** Searches for a few minutes without long pauses, because the doctor wants the device. */
    onReconnectRequest(): void {
      if (driver.isConnected()) return
      connectionState.update({ pageActive: isPageActive })
      setForcedRetrySince(Date.now())
      searchPauseIndex = searchPauseIndexAfterLoss = idleSince = 0
      if (!isReconnecting) setStatusDetail('连接中…')
      void attemptReconnect()
    },

    onAppShow(): void {
      idleSince = 0
      void attemptReconnect()
    },

    /**
     * Call this when a page that needs the device opens or closes. Reacts after a moment, because pages change in quick
     * succession and only the last one counts.
     */
    setPageActive(active: boolean): void {
      isPageActive = active
      pageMissCount = 0
      connectionState.update({ pageActive: isPageActive })
      clearTimeout(pageChangeTimer)
      pageChangeTimer = setTimeout(() => {
        idleSince = 0
        if (driver.isConnected()) return
        if (active) return void attemptReconnect()
        stopSearching()
        if (findBoundDevice(devType)) scheduleRetry()
      }, PAGE_CHANGE_DELAY_MS)
    },
  }
}
