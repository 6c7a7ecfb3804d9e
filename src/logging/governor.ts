/**
 * The gate that every console call and log line passes, so that logging never costs the application its
 * responsiveness: a small budget a second, fewer repeats, and next to nothing after the main thread has stalled.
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
  /** What makes two entries the same message; without it nothing counts as a repeat. */
  key?: readonly unknown[]
}

type DropReason = 'survival' | 'repeat' | 'crit-budget' | 'diag-budget' | 'ms-budget'

let diagTokens = DIAG_TOKENS_PER_SEC
let critTokens = CRITICAL_TOKENS_PER_SEC
let windowStart = 0
let diagMsUsed = 0
let survival = false
let lastStallAt = 0
const repeats = new Map<string, { n: number; at: number }>()
const stats = {
  admitted: 0,
  droppedByBudget: 0,
  droppedByRepeat: 0,
  survivalDrops: 0,
  survivalEntries: 0,
  lastDropReason: '' as DropReason | '',
}

/** A tablet's clock may be set back while we run; that must not freeze a window for hours. */
const elapsed = (since: number) => Math.abs(Date.now() - since)

function rollWindow(): void {
  if (elapsed(windowStart) < WINDOW_MS) return
  windowStart = Date.now()
  diagTokens = DIAG_TOKENS_PER_SEC
  critTokens = CRITICAL_TOKENS_PER_SEC
  diagMsUsed = 0
}

function drop(counter: 'droppedByBudget' | 'droppedByRepeat' | 'survivalDrops', reason: DropReason): false {
  stats[counter]++
  stats.lastDropReason = reason
  return false
}

function isRepeat({ channel, level, key }: LogEntry): boolean {
  if (!key?.length) return false
  let text = ''
  for (const item of key) {
    if (typeof item === 'string') text += item.slice(0, MSG_KEY_LEN - text.length)
  }
  const repeatKey = `${channel}|${level}|${text}`
  const known = repeats.get(repeatKey)
  if (known && elapsed(known.at) < REPEAT_WINDOW_MS) return ++known.n > REPEAT_ALLOW
  repeats.set(repeatKey, { n: 1, at: Date.now() })
  if (repeats.size > REPEAT_MAP_MAX) {
    const [oldest] = repeats.keys()
    if (oldest !== undefined) repeats.delete(oldest)
  }
  return false
}

/** True when the entry may be logged; it has then used up its share of the budget. */
function admit(entry: LogEntry): boolean {
  rollWindow()
  const critical = entry.critical || entry.level === 'error'
  if (survival && !critical) {
    if (elapsed(lastStallAt) <= SURVIVAL_QUIET_MS) return drop('survivalDrops', 'survival')
    survival = false
  }
  if (isRepeat(entry)) return drop('droppedByRepeat', 'repeat')
  if (critical) {
    if (critTokens <= 0) return drop('droppedByBudget', 'crit-budget')
    critTokens--
  } else {
    if (diagTokens <= 0) return drop('droppedByBudget', 'diag-budget')
    if (diagMsUsed >= DIAG_MS_BUDGET_PER_SEC) return drop('droppedByBudget', 'ms-budget')
    diagTokens--
  }
  stats.admitted++
  return true
}

/** Charges the time that an admitted console call took. */
function reportCost(ms: number, critical = false): void {
  if (ms > 0 && !critical) diagMsUsed += ms
}

/** The main thread has stalled: only critical entries pass until a minute has gone by without another stall. */
function noteStall(_driftMs: number): boolean {
  lastStallAt = Date.now()
  if (!survival) stats.survivalEntries++
  survival = true
  return true
}

/** Whether composing a message of this level is worth the while right now. */
export function logEnabled(level: LogLevel): boolean {
  if (level === 'error') return true
  if (survival) return false
  rollWindow()
  return diagTokens > 0 && diagMsUsed < DIAG_MS_BUDGET_PER_SEC
}

function isSurvivalMode(): boolean {
  rollWindow()
  return survival
}

function getStats() {
  return {
    ...stats,
    survival,
    diagTokens,
    critTokens,
    diagMsUsed: Math.round(diagMsUsed * 100) / 100,
    repeatKeys: repeats.size,
    limits: {
      diagPerSec: DIAG_TOKENS_PER_SEC,
      diagMsPerSec: DIAG_MS_BUDGET_PER_SEC,
      critPerSec: CRITICAL_TOKENS_PER_SEC,
      repeatAllow: REPEAT_ALLOW,
      repeatWindowMs: REPEAT_WINDOW_MS,
    },
  }
}

/** For debugging; the budget holds for the current second only. */
function configure(options: { diagPerSec?: number; exitSurvival?: boolean }) {
  if (options.diagPerSec !== undefined) diagTokens = Math.max(0, Math.trunc(options.diagPerSec))
  if (options.exitSurvival) survival = false
  return getStats()
}

export const governor = {
  admit,
  reportCost,
  noteStall,
  logEnabled,
  isSurvivalMode,
  configure,
  getStats,
  resetRepeats: () => repeats.clear(),
}

exposeToConsole({
  __logGov(options?: Parameters<typeof configure>[0]) {
    const result = options ? governor.configure(options) : governor.getStats()
    console.info(result)
    return result
  },
})
