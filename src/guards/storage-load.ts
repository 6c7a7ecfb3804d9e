/** Measures how long the page's thread spends on stored values: reading or writing a large one again and again blocks it. */
import { platform, type StorageService } from '@/platform'
import { type Around, wrap } from '@/platform/wrap'

/**
 * Smallest length of a window. A window closes only when `rollStorageWindow` runs, so a quiet
 * spell makes it longer, and rates divide by the time that really passed.
 */
const WINDOW_MS = 1_000
const STORAGE_MS_PER_SEC_WARN = 50
const REPORT_COOLDOWN_MS = 30_000
/** A shorter call is counted, but not laid to its key's charge. */
const KEY_COST_MIN_MS = 2
const TOP_KEYS_MAX = 12

type Kind = '读' | '写'

interface Cost {
  ms: number
  count: number
  longest: number
}

interface Load {
  reads: number
  writes: number
  readMs: number
  writeMs: number
}

const noLoad = (): Load => ({ reads: 0, writes: 0, readMs: 0, writeMs: 0 })
const hundredths = (ms: number) => Math.round(ms * 100) / 100

const windowKeys = new Map<string, Cost>()
const sessionKeys = new Map<string, Cost>()
let windowStart = 0
let current = noLoad()
let last = noLoad()
const peaks = { readMs: 0, writeMs: 0, msPerSec: 0 }
/**
 * Lets the first report through, whatever `performance.now()` returns by then.
 */
let reportedAt = Number.NEGATIVE_INFINITY
let heavyCount = 0
let lastPressure: object | undefined

/**
 * Sorts a copy of the entries, so the map keeps its order. Rounding comes after sorting, so close
 * values are still ranked by their exact cost.
 */
const topKeys = (costs: Map<string, Cost>, count: number) =>
  [...costs]
    .sort(([, a], [, b]) => b.ms - a.ms)
    .slice(0, count)
    .map(([key, { ms, count: 次数, longest }]) => ({
      key,
      ms: hundredths(ms),
      次数,
      单次最高: hundredths(longest),
    }))

/**
 * Adds a call to its key and keeps the map at `TOP_KEYS_MAX` entries. The key just charged is
 * spared: a thirteenth key with 3 ms would otherwise be dropped at once whenever the other twelve
 * cost more, and could never build up a total. The cheapest of the others goes instead and starts
 * from zero if it returns.
 */
function charge(costs: Map<string, Cost>, key: string, ms: number): void {
  const { ms: before, count, longest } = costs.get(key) ?? { ms: 0, count: 0, longest: 0 }
  costs.set(key, { ms: before + ms, count: count + 1, longest: Math.max(longest, ms) })
  if (costs.size <= TOP_KEYS_MAX) return
  const others = [...costs].filter(([other]) => other !== key)
  const [cheapest] = others.reduce((least, one) => (one[1].ms < least[1].ms ? one : least))
  costs.delete(cheapest)
}

/**
 * Judges the rate, not the sum: 120 ms in a window of 2,000 ms is 60 ms per second and counts as
 * pressure, while 120 ms in 4,000 ms is 30 and doesn't.
 */
export const isPressure = (ms: number, elapsedMs: number): boolean =>
  ms / (elapsedMs / 1_000) >= STORAGE_MS_PER_SEC_WARN

function reportPressure(elapsed: number): void {
  const { reads, writes, readMs, writeMs } = current
  const total = readMs + writeMs
  const perSecond = Math.round(total / (elapsed / 1_000))
  const top = topKeys(windowKeys, 3)
  // Counts reports, not windows under pressure: those within the cooldown don't get here.
  heavyCount++
  lastPressure = {
    at: Date.now(),
    窗口ms: Math.round(elapsed),
    读次数: reads,
    写次数: writes,
    累计ms: hundredths(total),
    折合ms每秒: perSecond,
    最耗时key: top,
  }
  console.error(
    `[Freeze] 同步存储压力：${Math.round(elapsed)}ms 窗口内 ${reads} 次读 + ${writes} 次写，累计 ${total.toFixed(1)}ms（折合 ${perSecond} ms/秒，同步阻塞主线程）`,
    { top },
  )
}

/** A window ends with the first call, or the first look at it, after its second is over. */
export function rollStorageWindow(): void {
  const now = performance.now()
  const elapsed = now - windowStart
  if (elapsed < WINDOW_MS) return
  const total = current.readMs + current.writeMs
  last = current
  peaks.readMs = Math.max(peaks.readMs, current.readMs)
  peaks.writeMs = Math.max(peaks.writeMs, current.writeMs)
  peaks.msPerSec = Math.max(peaks.msPerSec, total / (elapsed / 1_000))
  // Has to come before the reset below, because `reportPressure` reads `current` and `windowKeys`.
  // The peaks above are updated even when the cooldown holds the report back.
  if (isPressure(total, elapsed) && now - reportedAt > REPORT_COOLDOWN_MS) {
    reportedAt = now
    reportPressure(elapsed)
  }
  windowStart = now
  // Needs a new object: `last` now refers to the old one, and setting its fields to zero would
  // wipe the finished window too.
  current = noLoad()
  windowKeys.clear()
}

function measure<Result>(kind: Kind, key: string, call: () => Result): Result {
  // Closes an expired window before the clock starts, so the whole call counts towards the window
  // in which it began.
  rollStorageWindow()
  const start = performance.now()
  // A call that throws is measured as well, and its error still reaches the caller.
  try {
    return call()
  } finally {
    const ms = performance.now() - start
    if (kind === '读') {
      current.reads++
      current.readMs += ms
    } else {
      current.writes++
      current.writeMs += ms
    }
    if (ms >= KEY_COST_MIN_MS)
      for (const costs of [windowKeys, sessionKeys]) charge(costs, `${kind}:${key}`, ms)
  }
}

const measureRead: Around<StorageService['get']> = (get, key) => measure('读', key, () => get(key))
const measureWrite: Around<StorageService['set']> = (set, key, value) =>
  measure('写', key, () => set(key, value))

/** Answers what ends it. */
export function measureStorage(): () => void {
  // Without this, the first window would reach back to time zero of `performance.now()`, and the
  // time before measuring began would dilute its rate.
  windowStart = performance.now()
  const ends = [wrap(platform.storage, 'get', measureRead), wrap(platform.storage, 'set', measureWrite)]
  return () => {
    for (const end of ends) end?.()
  }
}

/** Of the last whole window, and what was dearest in the one that runs. */
export const getStorageLoad = () => ({
  readsPerSec: last.reads,
  writesPerSec: last.writes,
  readMsPerSec: hundredths(last.readMs),
  writeMsPerSec: hundredths(last.writeMs),
  topKeys: topKeys(windowKeys, 5),
})

/**
 * Doesn't close the running window, so its calls are missing from the figures of the last second
 * and from the peaks, but already count in the totals by key.
 */
export const describeStorage = () => ({
  上一秒读: last.reads,
  上一秒写: last.writes,
  上一秒读耗时ms: hundredths(last.readMs),
  上一秒写耗时ms: hundredths(last.writeMs),
  历史峰值读ms: hundredths(peaks.readMs),
  历史峰值写ms: hundredths(peaks.writeMs),
  历史峰值ms每秒: Math.round(peaks.msPerSec),
  本次运行累计耗时最高的key: topKeys(sessionKeys, TOP_KEYS_MAX),
  上次压力告警: lastPressure ?? '无',
  压力告警次数: heavyCount,
})
