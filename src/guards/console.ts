/**
 * Every line in the developer console costs the page's thread some time. So only errors reach it, few of them at once and
 * none at length; whoever looks into a problem lets more through with `__logLevel('info')`.
 */
import { maskPersonalData } from '@/common/mask'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { governor, type LogLevel } from '@/logging/governor'
import { platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap'

const WINDOW_MS = 3_000
const MAX_PER_WINDOW = 20
const MAX_ARGS = 3
const MAX_ARG_CHARS = 2_000
const MAX_PREVIEW_KEYS = 12
const STACK_LINES = 3

const LOG_LEVELS = { off: 0, error: 1, warn: 2, info: 3, debug: 4 }
type LevelName = keyof typeof LOG_LEVELS

const LEVEL_OF = {
  log: 'info',
  info: 'info',
  debug: 'debug',
  trace: 'debug',
  warn: 'warn',
  error: 'error',
} as const satisfies Record<string, LogLevel>
type Operation = keyof typeof LEVEL_OF
type Print = (...args: unknown[]) => void

const newWindow = () => ({ start: Number.NEGATIVE_INFINITY, count: 0, dropped: 0 })

const state = {
  level: LOG_LEVELS.error,
  forceOn: false,
  forceMute: false,
  windows: { warn: newWindow(), error: newWindow() },
  totals: { log: 0, info: 0, debug: 0, trace: 0, warn: 0, error: 0, dropped: 0, droppedByLevel: 0 },
}
let print: Print = () => {}

function shrink(value: unknown): unknown {
  if (typeof value === 'string') {
    return value.length > MAX_ARG_CHARS ? `${value.slice(0, MAX_ARG_CHARS)}…[${value.length}字]` : value
  }
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Error) {
    const stack = value.stack?.split('\n').slice(0, STACK_LINES) ?? []
    return [`${value.name}: ${value.message}`, ...stack].join('\n')
  }
  if (Array.isArray(value)) return value.length > MAX_PREVIEW_KEYS ? `[Array(${value.length})]` : value
  try {
    const keys = Object.keys(value)
    if (keys.length <= MAX_PREVIEW_KEYS) return value
    return `{${keys.slice(0, MAX_PREVIEW_KEYS).join(',')},… 共${keys.length}个字段}`
  } catch {
    return '[Object]'
  }
}

export function shrinkArgs(args: readonly unknown[]): unknown[] {
  const shown = args.slice(0, MAX_ARGS).map((value) => maskPersonalData(shrink(value)))
  return args.length > MAX_ARGS ? [...shown, `…(另有 ${args.length - MAX_ARGS} 个参数)`] : shown
}

/** A few at once are enough to see what is wrong. */
function fitsWindow(kind: 'warn' | 'error', printKind: Print): boolean {
  const window = state.windows[kind]
  const now = performance.now()
  if (now - window.start >= WINDOW_MS) {
    if (window.dropped) printKind(`[ConsoleGuard] 上一窗口另有 ${window.dropped} 条 ${kind} 被限流丢弃`)
    Object.assign(window, { start: now, count: 0, dropped: 0 })
  }
  if (window.count < MAX_PER_WINDOW) {
    window.count++
    return true
  }
  window.dropped++
  state.totals.dropped++
  return false
}

const isMuted = (level: LogLevel) => !state.forceOn && (state.forceMute || LOG_LEVELS[level] > state.level)

function passOn(operation: Operation, printKind: Print, args: readonly unknown[]): void {
  state.totals[operation]++
  if ((operation === 'warn' || operation === 'error') && !fitsWindow(operation, printKind)) return
  const level = LEVEL_OF[operation]
  if (isMuted(level)) {
    state.totals.droppedByLevel++
    return
  }
  const shown = shrinkArgs(args)
  const critical = level === 'error'
  const key = shown.slice(0, 1).map((first) => (typeof first === 'object' ? '{}' : String(first)))
  if (!governor.admit({ channel: 'console', level, critical, key })) return
  const start = performance.now()
  try {
    printKind(...shown)
  } finally {
    governor.reportCost(performance.now() - start, critical)
  }
}

const guards = (Object.keys(LEVEL_OF) as Operation[]).map((operation) => ({
  operation,
  // A trace would add the guard's own steps.
  around: (printKind: Print, ...args: unknown[]) =>
    passOn(operation, operation === 'trace' ? print : printKind, args),
}))

function setLogLevel(name: string): number {
  if (name in LOG_LEVELS) {
    const windows = { warn: newWindow(), error: newWindow() }
    Object.assign(state, { level: LOG_LEVELS[name as LevelName], forceOn: false, forceMute: false, windows })
    governor.resetRepeats()
  }
  return state.level
}

const levelName = () => Object.entries(LOG_LEVELS).find(([, value]) => value === state.level)?.[0]

/** True when it wasn't there, or something had taken its place. */
function ensureConsoleGuard(): boolean {
  const target: Record<Operation, Print> = console
  const natively = target.log
  const placed = guards.filter(({ operation, around }) => wrapMethod(target, operation, around))
  if (placed.some(({ operation }) => operation === 'log')) print = natively
  return placed.length > 0
}

export function installConsoleGuard(): void {
  ensureConsoleGuard()
  platform.runtime.onShow(() => {
    if (ensureConsoleGuard()) fileLogger.warn('CONSOLE-GUARD', '检测到日志拦截被覆盖，已重新安装（onShow）')
  })
  exposeToConsole({
    __logOn() {
      state.forceOn = true
      print("[ConsoleGuard] 调试输出已全部打开，用 __logLevel('error') 恢复")
      return true
    },
    __logOff() {
      state.forceOn = false
      return true
    },
    __logMute() {
      Object.assign(state, { forceMute: true, forceOn: false })
      return true
    },
    __logUnmute() {
      state.forceMute = false
      return true
    },
    __logLevel(name: string) {
      const level = setLogLevel(name)
      print(`[ConsoleGuard] 日志级别 = ${levelName()}`)
      return level
    },
    __logStats() {
      const stats = structuredClone({ ...state, level: levelName(), governor: governor.getStats() })
      print(stats)
      return stats
    },
    __guardCheck: ensureConsoleGuard,
  })
}
