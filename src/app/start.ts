import { formatDate } from '@/common/dates'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { getLeakProbeFlags } from '@/guards/leaks/flags'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { BLANK_PAGE, findPage, HOME_PAGE, LOGIN_PAGE, type PageEntry } from '@/navigation/registry'
import { platform } from '@/platform'
import { storeAppForOffline } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'
import { useUserStore } from '@/store/user'

const LAUNCHES_KEY = 'appJsServiceSessionTrail'
const MAX_STORED_LAUNCHES = 10
const RESTART_WINDOW_MS = 90_000
const HOUR_MS = 3_600_000

interface Launch {
  at: number
  likelyRestart: boolean
}

function setLogsEnabled(enabled: boolean) {
  fileLogger.setEnabled(enabled)
  fileLogger.setDataOpEnabled(enabled)
  return { loggingEnabled: enabled, dataOpEnabled: enabled }
}

/**
 * Switches off the diagnostic logs, but not the journal. `__logSwitch(true)` in the browser's console switches them on
 * again.
 */
export function reduceLogging(): void {
  setLogsEnabled(false)
  fileLogger.setLevel('warn')
  exposeToConsole({ __logSwitch: setLogsEnabled })
}

/**
 * Saves the version and the time of this start. Logs a start soon after the last one, because the browser has probably
 * discarded the page, for example to free memory.
 */
export function recordLaunch(now = Date.now()): void {
  platform.storage.set('appVersionCode', platform.runtime.versionCode)
  platform.storage.set('appVersion', platform.runtime.versionName)
  const storedLaunches = platform.storage.get(LAUNCHES_KEY)
  const launches = Array.isArray(storedLaunches) ? (storedLaunches as Launch[]) : []
  const gapMs = now - (launches.at(-1)?.at ?? 0)
  const likelyRestart = gapMs < RESTART_WINDOW_MS
  platform.storage.set(LAUNCHES_KEY, [...launches, { at: now, likelyRestart }].slice(-MAX_STORED_LAUNCHES))
  exposeToConsole({ __jsRestartInfo: () => platform.storage.get(LAUNCHES_KEY) })
  if (!likelyRestart) return
  fileLogger.writeRawLine('jsheap-', JSON.stringify({ kind: 'jsrestart-recovery', home: HOME_PAGE, gapMs }))
}

/** Asks the browser never to delete the stored data. Logs a refusal, which can later explain why a device is empty. */
export async function requestPersistentStorage(): Promise<void> {
  if (await platform.storage.persist()) return
  fileLogger.writeAlways('STORAGE', '浏览器没有承诺长期保存本机数据：请把本应用安装到设备上')
}

const CERTIFICATE_WARNING_SHOWN_KEY = 'certificateQuestioned'

/**
 * Stores the application for offline use. Warns the doctor, but only once, if the browser refuses because it doesn't
 * trust the host's certificate.
 */
export async function storeForOfflineOrWarn(): Promise<void> {
  if ((await storeAppForOffline()) || platform.storage.get(CERTIFICATE_WARNING_SHOWN_KEY)) return
  await platform.feedback.ask({
    title: '没有网络时将无法打开应用',
    content:
      '这台设备不信任本应用的安全证书，所以浏览器没有把应用保存下来：现在可以使用，到了没有网络的地方就打不开。\n下乡以前，请联系管理员在设备上安装证书，再重新打开应用。',
    confirm: '知道了',
    cancel: false,
  })
  platform.storage.set(CERTIFICATE_WARNING_SHOWN_KEY, true)
}

/**
 * Warns if the device's date is before the release of this version. After an empty battery, a device may show an old
 * date, and new visits would replace those of that day.
 */
export function warnIfClockIsBehind(): void {
  if (isBeforeRelease(Date.now())) showWrongDateWarning()
}

/**
 * Warns if the host shows another date, because the device's clock may also be ahead. The host's clock may be the wrong
 * one, so the doctor decides.
 */
export function warnIfClocksDiffer(hostTime: number): void {
  const now = Date.now()
  if (isBeforeRelease(now) || isBeforeRelease(hostTime)) return
  if (Math.abs(now - hostTime) > HOUR_MS && formatDisplayDate(now) !== formatDisplayDate(hostTime))
    showWrongDateWarning(hostTime)
}

const formatDisplayDate = (time: number) => formatDate(new Date(time), 'YYYY年m月d日')

const isBeforeRelease = (time: number) =>
  formatDate(new Date(time), 'YYYYmmdd') < String(platform.runtime.versionCode).slice(0, 8)

function showWrongDateWarning(hostTime?: number): void {
  const hostDateText = hostTime === undefined ? '' : `，而服务器的日期是${formatDisplayDate(hostTime)}`
  void platform.feedback.ask({
    title: '设备的日期不对',
    content: `现在显示的是${formatDisplayDate(Date.now())}${hostDateText}。请先在设备的系统设置中校正日期和时间，否则新的随访会记到这一天，并可能替换这一天原有的随访。`,
    confirm: '知道了',
    cancel: false,
  })
}

export function getFirstPage(): string {
  if (getLeakProbeFlags().blankHome) return BLANK_PAGE
  return useUserStore().isTokenValid() ? HOME_PAGE : LOGIN_PAGE
}

/** Saves information about the device in the application's store, now and each time the window is resized. */
export async function trackSystemInfo(): Promise<void> {
  const updateSystemInfo = async () => {
    const systemInfo = await platform.runtime.systemInfo()
    const appStore = useAppStore()
    appStore.setSystemInfo(systemInfo)
    appStore.setStatusBarHeight(systemInfo.safeAreaInsets.top)
  }
  platform.runtime.onResize(() => void updateSystemInfo())
  await updateSystemInfo()
}

/**
 * Finds a page. While its code loads, a loading mask keeps the doctor from tapping again or typing into the former page.
 */
export function findPageWithLoadingMask(address: string): PageEntry | undefined {
  const page = findPage(address)
  return page && { ...page, load: () => withLoadingMask('正在打开…', page.load) }
}

/** Loads the code of all pages while the browser is idle, so that they open at once later. */
export async function preloadPages(pages: readonly PageEntry[]): Promise<void> {
  try {
    for (const { load } of pages) {
      await new Promise((resolve) => requestIdleCallback(resolve))
      await load()
    }
  } catch {
    // Stops at the first failure: most pages share a file, so the others would fail, too. Opening a page loads it again,
    // and reports the error.
  }
}

/** Tells the doctor at once, because no record can be shown or saved without the database. */
export function reportDatabaseOpenFailure(error: unknown): false {
  console.error('数据库打开失败', error)
  fileLogger.error('SQLITE-INIT', '数据库打开失败', { message: errorText(error) })
  const whenAnswered = platform.feedback.ask({
    title: '本机数据无法打开',
    content:
      '现在不能查看和保存记录。已保存的记录没有删除。\n请重新打开应用；如果仍然出现，请检查设备的存储空间是否已满、浏览器是否太旧，并联系管理员。',
    confirm: '重新打开',
    cancel: '知道了',
  })
  void whenAnswered.then((confirmed) => confirmed && platform.runtime.restart())
  return false
}
