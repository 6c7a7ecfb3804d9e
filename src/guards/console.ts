/**
 * Limits the console output, which takes time on the main thread. By default, only errors are printed, and shortened.
 * `__logLevel('info')` prints more.
 */
import { maskPersonalData } from '@/common/mask'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { type LogLevel, logGovernor } from '@/logging/governor'
import { platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap-method'

const WINDOW_MS = 3_000
const MAX_PER_WINDOW = 20
const MAX_SHOWN_ARGS = 3
const MAX_ARG_CHARS = 2_000
const MAX_PREVIEW_KEYS = 12
const MAX_STACK_LINES = 3

/**
 * A higher number is more talkative. A message passes if its number isn't above the current one:
 * at 'error' (1), a warning (2) is muted.
 */
const LOG_LEVELS = { off: 0, error: 1, warn: 2, info: 3, debug: 4 }
type LogLevelName = keyof typeof LOG_LEVELS

const LEVEL_OF = {
  log: 'info',
  info: 'info',
  debug: 'debug',
  trace: 'debug',
  warn: 'warn',
  error: 'error',
} as const satisfies Record<string, LogLevel>
type ConsoleMethod = keyof typeof LEVEL_OF
type PrintFunction = (...args: unknown[]) => void

/**
 * The infinite past makes the first message open a window, however early it comes.
 */
const createRateWindow = () => ({ start: Number.NEGATIVE_INFINITY, count: 0, dropped: 0 })

/**
 * `forceOn` overrules both `forceMute` and `level`. The totals keep counting when the level is
 * changed; the windows are replaced.
 */
const consoleGuardState = {
  level: LOG_LEVELS.error,
  forceOn: false,
  forceMute: false,
  windows: { warn: createRateWindow(), error: createRateWindow() },
  totals: { log: 0, info: 0, debug: 0, trace: 0, warn: 0, error: 0, dropped: 0, droppedByLevel: 0 },
}
/** The original `console.log`, for the messages of this guard. */
let printDirectly: PrintFunction = () => {}

/**
 * Measures only the outermost value: an array of 12 items or an object of 12 keys is passed on as
 * it is, whatever its items contain. One more, and only a short description is left.
 */
function shortenValue(value: unknown): unknown {
  if (typeof value === 'string') {
    return value.length > MAX_ARG_CHARS ? `${value.slice(0, MAX_ARG_CHARS)}…[${value.length}字]` : value
  }
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Error) {
    // In engines whose stack begins with the name and message, that line is one of the three.
    const stack = value.stack?.split('\n').slice(0, MAX_STACK_LINES) ?? []
    return [`${value.name}: ${value.message}`, ...stack].join('\n')
  }
  if (Array.isArray(value)) return value.length > MAX_PREVIEW_KEYS ? `[Array(${value.length})]` : value
  // Listing the keys can throw, for example for a revoked proxy, and logging must not break the
  // caller.
  try {
    const keys = Object.keys(value)
    if (keys.length <= MAX_PREVIEW_KEYS) return value
    return `{${keys.slice(0, MAX_PREVIEW_KEYS).join(',')},… 共${keys.length}个字段}`
  } catch {
    return '[Object]'
  }
}

export function shortenArgs(args: readonly unknown[]): unknown[] {
  // Masking comes last, so it needn't walk through large values that have been replaced by a
  // preview.
  const shownArgs = args.slice(0, MAX_SHOWN_ARGS).map((value) => maskPersonalData(shortenValue(value)))
  return args.length > MAX_SHOWN_ARGS
    ? [...shownArgs, `…(另有 ${args.length - MAX_SHOWN_ARGS} 个参数)`]
    : shownArgs
}

/**
 * Counts a message, and returns false if it exceeds the limit. 20 messages in 3 seconds are enough to see what is wrong.
 */
function consumeRateLimit(method: 'warn' | 'error', printOriginal: PrintFunction): boolean {
  // Warnings and errors have separate windows, so a flood of warnings can't use up the room for
  // errors.
  const rateWindow = consoleGuardState.windows[method]
  const now = performance.now()
  // The window opens with a message, not on a timer. The notice about dropped messages therefore
  // waits for the next message of the same method: after 25 errors, the next one at 3 seconds or
  // later first reports 5.
  if (now - rateWindow.start >= WINDOW_MS) {
    if (rateWindow.dropped)
      printOriginal(`[ConsoleGuard] 上一窗口另有 ${rateWindow.dropped} 条 ${method} 被限流丢弃`)
    Object.assign(rateWindow, { start: now, count: 0, dropped: 0 })
  }
  if (rateWindow.count < MAX_PER_WINDOW) {
    rateWindow.count++
    return true
  }
  rateWindow.dropped++
  consoleGuardState.totals.dropped++
  return false
}

/**
 * `forceOn` is asked first, so it also lets debug messages through at level 'off'.
 */
const isMuted = (level: LogLevel) =>
  !consoleGuardState.forceOn && (consoleGuardState.forceMute || LOG_LEVELS[level] > consoleGuardState.level)

function printIfAllowed(method: ConsoleMethod, printOriginal: PrintFunction, args: readonly unknown[]): void {
  consoleGuardState.totals[method]++
  if ((method === 'warn' || method === 'error') && !consumeRateLimit(method, printOriginal)) return
  const level = LEVEL_OF[method]
  if (isMuted(level)) {
    consoleGuardState.totals.droppedByLevel++
    return
  }
  // Shortening starts only after the rate limit and the level check, so messages dropped there
  // don't cost this work.
  const shownArgs = shortenArgs(args)
  const isCritical = level === 'error'
  // The key is built from the first argument alone, with '{}' for any object or null. Without
  // arguments it is an empty list.
  const messageKey = shownArgs
    .slice(0, 1)
    .map((firstArg) => (typeof firstArg === 'object' ? '{}' : String(firstArg)))
  if (!logGovernor.admit({ channel: 'console', level, critical: isCritical, key: messageKey })) return
  const start = performance.now()
  try {
    printOriginal(...shownArgs)
  } finally {
    // The time is reported even if printing throws.
    logGovernor.reportCost(performance.now() - start, isCritical)
  }
}

/**
 * Built once, so each check passes the same wrapper functions. `printDirectly` is read at the time
 * of the call, because it is set only when the guard is installed.
 */
const consoleWrappers = (Object.keys(LEVEL_OF) as ConsoleMethod[]).map((method) => ({
  method,
  // Prints a trace with `console.log`, because `console.trace` would add the stack of this guard.
  wrapper: (printOriginal: PrintFunction, ...args: unknown[]) =>
    printIfAllowed(method, method === 'trace' ? printDirectly : printOriginal, args),
}))

/**
 * An unknown name changes nothing. The returned number is the level in force either way.
 */
function setLogLevel(name: string): number {
  if (name in LOG_LEVELS) {
    // Starts counting afresh; drops not yet reported in the old windows get no notice.
    const windows = { warn: createRateWindow(), error: createRateWindow() }
    Object.assign(consoleGuardState, {
      level: LOG_LEVELS[name as LogLevelName],
      forceOn: false,
      forceMute: false,
      windows,
    })
    logGovernor.resetRepeats()
  }
  return consoleGuardState.level
}

const getCurrentLevelName = () =>
  Object.entries(LOG_LEVELS).find(([, value]) => value === consoleGuardState.level)?.[0]

/** Returns true if a method had to be wrapped: at the first call, or after other code has replaced the wrapper. */
function ensureConsoleGuard(): boolean {
  const consoleMethods: Record<ConsoleMethod, PrintFunction> = console
  // Must be read before the wrapping below. Afterwards `console.log` is the wrapper, and the
  // guard's own messages would pass through its filters.
  const originalLog = consoleMethods.log
  // `filter` visits every method, whereas `some` would stop after the first one wrapped.
  const newWrappers = consoleWrappers.filter(({ method, wrapper }) =>
    wrapMethod(consoleMethods, method, wrapper),
  )
  // If `log` was already wrapped, `originalLog` is the wrapper itself and must not be kept.
  if (newWrappers.some(({ method }) => method === 'log')) printDirectly = originalLog
  return newWrappers.length > 0
}

export function installConsoleGuard(): void {
  ensureConsoleGuard()
  // Other code may replace a console method at any time, so the check is repeated whenever the
  // application is shown.
  platform.runtime.onShow(() => {
    if (ensureConsoleGuard()) fileLogger.warn('CONSOLE-GUARD', '检测到日志拦截被覆盖，已重新安装（onShow）')
  })
  exposeToConsole({
    __logOn() {
      // Lifts only the level and the mute. The rate limit and the governor still apply.
      consoleGuardState.forceOn = true
      printDirectly("[ConsoleGuard] 调试输出已全部打开，用 __logLevel('error') 恢复")
      return true
    },
    __logOff() {
      // The level set before is kept, so it applies again.
      consoleGuardState.forceOn = false
      return true
    },
    __logMute() {
      // `forceOn` has to be cleared as well, since it would win over the mute.
      Object.assign(consoleGuardState, { forceMute: true, forceOn: false })
      return true
    },
    __logUnmute() {
      consoleGuardState.forceMute = false
      return true
    },
    __logLevel(name: string) {
      const level = setLogLevel(name)
      printDirectly(`[ConsoleGuard] 日志级别 = ${getCurrentLevelName()}`)
      return level
    },
    __logStats() {
      // A copy, so the printed numbers don't change as counting goes on. The level appears by name
      // instead of number.
      const stats = structuredClone({
        ...consoleGuardState,
        level: getCurrentLevelName(),
        governor: logGovernor.getStats(),
      })
      printDirectly(stats)
      return stats
    },
    __guardCheck: ensureConsoleGuard,
  })
}
