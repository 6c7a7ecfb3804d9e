import { formatDate } from '@/common/dates'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/waiting'
import { getLeakProbeFlags } from '@/guards/leaks/flags'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { BLANK_PAGE, findPage, HOME_PAGE, LOGIN_PAGE, type PageEntry } from '@/navigation/registry'
import { platform } from '@/platform'
import { storeForOffline } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'
import { useUserStore } from '@/store/user'

const TRAIL_KEY = 'appJsServiceSessionTrail'
const TRAIL_LENGTH = 10
const RESTART_WINDOW_MS = 90_000
const HOUR_MS = 3_600_000

interface Launch {
  at: number
  likelyRestart: boolean
}

function switchLogs(on: boolean) {
  fileLogger.setEnabled(on)
  fileLogger.setDataOpEnabled(on)
  return { loggingEnabled: on, dataOpEnabled: on }
}

/** In daily use only the journal is written; `__logSwitch(true)` in the developer console adds the other logs. */
export function reduceLogging(): void {
  switchLogs(false)
  fileLogger.setLevel('warn')
  exposeToConsole({ __logSwitch: switchLogs })
}

/**
 * A start soon after the last one means that the browser threw the page away. The doctor begins at the home page
 * again in any case; the trail tells whoever looks for the reason.
 */
export function recordLaunch(now = Date.now()): void {
  platform.storage.set('appVersionCode', platform.runtime.versionCode)
  platform.storage.set('appVersion', platform.runtime.versionName)
  const stored = platform.storage.get(TRAIL_KEY)
  const trail = Array.isArray(stored) ? (stored as Launch[]) : []
  const gapMs = now - (trail.at(-1)?.at ?? 0)
  const likelyRestart = gapMs < RESTART_WINDOW_MS
  platform.storage.set(TRAIL_KEY, [...trail, { at: now, likelyRestart }].slice(-TRAIL_LENGTH))
  exposeToConsole({ __jsRestartInfo: () => platform.storage.get(TRAIL_KEY) })
  if (!likelyRestart) return
  fileLogger.writeRawLine('jsheap-', JSON.stringify({ kind: 'jsrestart-recovery', home: HOME_PAGE, gapMs }))
}

/** Whoever finds a tablet empty learns from the log that its browser may have cleared it. */
export async function requestPersistentStorage(): Promise<void> {
  if (await platform.storage.persist()) return
  fileLogger.writeAlways('STORAGE', '浏览器没有承诺长期保存本机数据：请把本应用安装到设备上')
}

const CERTIFICATE_KEY = 'certificateQuestioned'

/** Who taps the browser's warning away can do everything in the office, and in the village the application doesn't open. */
export async function storeForOfflineOrWarn(): Promise<void> {
  if ((await storeForOffline()) || platform.storage.get(CERTIFICATE_KEY)) return
  await platform.feedback.ask({
    title: '没有网络时将无法打开应用',
    content:
      '这台设备不信任本应用的安全证书，所以浏览器没有把应用保存下来：现在可以使用，到了没有网络的地方就打不开。\n下乡以前，请联系管理员在设备上安装证书，再重新打开应用。',
    confirm: '知道了',
    cancel: false,
  })
  platform.storage.set(CERTIFICATE_KEY, true)
}

/**
 * A device whose battery was empty may stand at a day long past, and a visit takes the place of the one that was made on
 * its day. Before this version was made, it can't be today.
 */
export function warnIfClockIsBehind(): void {
  if (isBeforeRelease(Date.now())) askForRightDate()
}

/** A clock that is ahead shows only beside another one. The host's may be the wrong one, too. */
export function warnIfClocksDiffer(hostTime: number): void {
  const now = Date.now()
  if (isBeforeRelease(now) || isBeforeRelease(hostTime)) return
  if (Math.abs(now - hostTime) > HOUR_MS && dateOf(now) !== dateOf(hostTime)) askForRightDate(hostTime)
}

const dateOf = (time: number) => formatDate(new Date(time), 'YYYY年m月d日')

const isBeforeRelease = (time: number) =>
  formatDate(new Date(time), 'YYYYmmdd') < String(platform.runtime.versionCode).slice(0, 8)

function askForRightDate(hostTime?: number): void {
  const other = hostTime === undefined ? '' : `，而服务器的日期是${dateOf(hostTime)}`
  void platform.feedback.ask({
    title: '设备的日期不对',
    content: `现在显示的是${dateOf(Date.now())}${other}。请先在设备的系统设置中校正日期和时间，否则新的随访会记到这一天，并可能替换这一天原有的随访。`,
    confirm: '知道了',
    cancel: false,
  })
}

/** Where the doctor begins. */
export function getFirstPage(): string {
  if (getLeakProbeFlags().blankHome) return BLANK_PAGE
  return useUserStore().isTokenValid() ? HOME_PAGE : LOGIN_PAGE
}

export async function readSystemInfo(): Promise<void> {
  const read = async () => {
    const info = await platform.runtime.systemInfo()
    const store = useAppStore()
    store.setSystemInfo(info)
    store.setStatusBarHeight(info.safeAreaInsets.top)
  }
  platform.runtime.onResize(() => void read())
  await read()
}

/** Until a page's code is there, nobody taps once more, or types into the page that is about to go. */
export function findPageToOpen(address: string): PageEntry | undefined {
  const page = findPage(address)
  return page && { ...page, load: () => withLoadingMask('正在打开…', page.load) }
}

/** A page whose code is there opens at once. They are fetched one after the other, while the doctor does nothing. */
export async function preloadPages(pages: readonly PageEntry[]): Promise<void> {
  try {
    for (const { load } of pages) {
      await new Promise((resolve) => requestIdleCallback(resolve))
      await load()
    }
  } catch {
    // Most stand in one file. Whoever opens a page tries again, and hears of it.
  }
}

/** Without its database the application can neither show nor keep a record, and the doctor has to know at once. */
export function reportClosedDatabase(error: unknown): false {
  console.error('数据库打开失败', error)
  fileLogger.error('SQLITE-INIT', '数据库打开失败', { message: errorText(error) })
  const question = platform.feedback.ask({
    title: '本机数据无法打开',
    content:
      '现在不能查看和保存记录。已保存的记录没有删除。\n请重新打开应用；如果仍然出现，请检查设备的存储空间是否已满、浏览器是否太旧，并联系管理员。',
    confirm: '重新打开',
    cancel: '知道了',
  })
  void question.then((confirmed) => confirmed && platform.runtime.restart())
  return false
}
