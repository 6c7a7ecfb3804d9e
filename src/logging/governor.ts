/**
 * Decides which console calls and log lines are let through, so that logging never slows the application down. Limits
 * entries per second and repeats. After the main thread has stalled, only errors pass: that is survival mode.
 */
import { exposeToConsole } from './debug-hooks'

const DIAG_TOKENS_PER_SEC = 60
const CRITICAL_TOKENS_PER_SEC = 120
const DIAG_MS_BUDGET_PER_SEC = 6
const REPEAT_ALLOW = 3
const REPEAT_WINDOW_MS = 5_000
const REPEAT_MAP_MAX = 400
const SURVIVAL_QUIET_MS = 60_000
const MSG_KEY_LEN = 120
const WINDOW_MS = 1_000

export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

export interface LogEntry {
  channel: 'file' | 'console'
  level: LogLevel
  critical?: boolean
  /** Entries with the same key count as repeats. Entries without a key never do. */
  key?: readonly unknown[]
}

type DropReason = 'survival' | 'repeat' | 'crit-budget' | 'diag-budget' | 'ms-budget'

let diagTokens = DIAG_TOKENS_PER_SEC
let critTokens = CRITICAL_TOKENS_PER_SEC
let windowStart = 0
let diagMsUsed = 0
let isLoggingOnlyCritical = false
let lastStallAt = 0
const repeatsByKey = new Map<string, { n: number; at: number }>()
const logStats = {
  admitted: 0,
  droppedByBudget: 0,
  droppedByRepeat: 0,
  survivalDrops: 0,
  survivalEntries: 0,
  lastDropReason: '' as DropReason | '',
}

/** Never negative: after the device's clock was set back, a limit would otherwise last for hours. */
const getElapsedMs = (since: number) => Math.abs(Date.now() - since)

function refillBudget(): void {
  if (getElapsedMs(windowStart) < WINDOW_MS) return
  windowStart = Date.now()
  diagTokens = DIAG_TOKENS_PER_SEC
  critTokens = CRITICAL_TOKENS_PER_SEC
  diagMsUsed = 0
}

function countDroppedEntry(
  counter: 'droppedByBudget' | 'droppedByRepeat' | 'survivalDrops',
  reason: DropReason,
): false {
  logStats[counter]++
  logStats.lastDropReason = reason
  return false
}

function isRepeatedTooOften({ channel, level, key }: LogEntry): boolean {
  if (!key?.length) return false
  let messageKey = ''
  for (const item of key) {
    if (typeof item === 'string') messageKey += item.slice(0, MSG_KEY_LEN - messageKey.length)
  }
  const repeatKey = `${channel}|${level}|${messageKey}`
  const repeat = repeatsByKey.get(repeatKey)
  if (repeat && getElapsedMs(repeat.at) < REPEAT_WINDOW_MS) return ++repeat.n > REPEAT_ALLOW
  repeatsByKey.set(repeatKey, { n: 1, at: Date.now() })
  if (repeatsByKey.size > REPEAT_MAP_MAX) {
    const [oldestKey] = repeatsByKey.keys()
    if (oldestKey !== undefined) repeatsByKey.delete(oldestKey)
  }
  return false
}

/** Returns true if the entry may be logged, and subtracts it from the budget. */
function admit(entry: LogEntry): boolean {
  refillBudget()
  const isCritical = entry.critical || entry.level === 'error'
  if (isLoggingOnlyCritical && !isCritical) {
    if (getElapsedMs(lastStallAt) <= SURVIVAL_QUIET_MS) return countDroppedEntry('survivalDrops', 'survival')
    isLoggingOnlyCritical = false
  }
  if (isRepeatedTooOften(entry)) return countDroppedEntry('droppedByRepeat', 'repeat')
  if (isCritical) {
    if (critTokens <= 0) return countDroppedEntry('droppedByBudget', 'crit-budget')
    critTokens--
  } else {
    if (diagTokens <= 0) return countDroppedEntry('droppedByBudget', 'diag-budget')
    if (diagMsUsed >= DIAG_MS_BUDGET_PER_SEC) return countDroppedEntry('droppedByBudget', 'ms-budget')
    diagTokens--
  }
  logStats.admitted++
  return true
}

/** Subtracts the duration of a console call from the time budget. */
function reportCost(ms: number, critical = false): void {
  if (ms > 0 && !critical) diagMsUsed += ms
}

/** Reports that the main thread has stalled. Only critical entries pass until a minute after the last stall. */
function noteStall(_driftMs: number): boolean {
  lastStallAt = Date.now()
  if (!isLoggingOnlyCritical) logStats.survivalEntries++
  isLoggingOnlyCritical = true
  return true
}

/** Returns false if composing a message of this level would be wasted time. */
export function logEnabled(level: LogLevel): boolean {
  if (level === 'error') return true
  if (isLoggingOnlyCritical) return false
  refillBudget()
  return diagTokens > 0 && diagMsUsed < DIAG_MS_BUDGET_PER_SEC
}

function isSurvivalMode(): boolean {
  refillBudget()
  return isLoggingOnlyCritical
}

function getStats() {
  return {
    ...logStats,
    survival: isLoggingOnlyCritical,
    diagTokens,
    critTokens,
    diagMsUsed: Math.round(diagMsUsed * 100) / 100,
    repeatKeys: repeatsByKey.size,
    limits: {
      diagPerSec: DIAG_TOKENS_PER_SEC,
      diagMsPerSec: DIAG_MS_BUDGET_PER_SEC,
      critPerSec: CRITICAL_TOKENS_PER_SEC,
      repeatAllow: REPEAT_ALLOW,
      repeatWindowMs: REPEAT_WINDOW_MS,
    },
  }
}

/** For debugging. A changed budget applies only to the current second. */
function configure(options: { diagPerSec?: number; exitSurvival?: boolean }) {
  if (options.diagPerSec !== undefined) diagTokens = Math.max(0, Math.trunc(options.diagPerSec))
  if (options.exitSurvival) isLoggingOnlyCritical = false
  return getStats()
}

export const logGovernor = {
  admit,
  reportCost,
  noteStall,
  logEnabled,
  isSurvivalMode,
  configure,
  getStats,
  resetRepeats: () => repeatsByKey.clear(),
}

exposeToConsole({
  __logGov(options?: Parameters<typeof configure>[0]) {
    const result = options ? logGovernor.configure(options) : logGovernor.getStats()
    console.info(result)
    return result
  },
})
