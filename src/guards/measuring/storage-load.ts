/**
 * Measures how long storage accesses block the main thread, for example because large values are read or written often.
 */
import { platform, type StorageService } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'

const WINDOW_MS = 1_000
const STORAGE_MS_PER_SEC_WARN = 50
const REPORT_COOLDOWN_MS = 30_000
/** Shorter accesses are counted, but not listed by key. */
const KEY_COST_MIN_MS = 2
/**
 * Limits the stored keys of each map, not only the displayed ones.
 */
const TOP_KEYS_MAX = 12

interface StorageAccessCost {
  count: number
  ms: number
  longest: number
}
type StorageAccessKind = '读' | '写'

/**
 * Both kinds of access and all new keys start from this one object. That works only because
 * addAccessCost returns a new object; changing a cost in place would change the others too.
 */
const NO_ACCESS_COST: StorageAccessCost = { count: 0, ms: 0, longest: 0 }
const createEmptyStorageLoad = (): Record<StorageAccessKind, StorageAccessCost> => ({
  读: NO_ACCESS_COST,
  写: NO_ACCESS_COST,
})
/**
 * Adding 30 ms to a cost of 1 access, 30 ms and a longest of 30 ms gives 2 accesses, 60 ms and
 * still 30 ms.
 */
const addAccessCost = ({ count, ms, longest }: StorageAccessCost, durationMs: number): StorageAccessCost => ({
  count: count + 1,
  ms: ms + durationMs,
  longest: Math.max(longest, durationMs),
})

/**
 * Cleared with each new window, while sessionKeys collects costs until the application ends.
 */
const windowKeys = new Map<string, StorageAccessCost>()
const sessionKeys = new Map<string, StorageAccessCost>()
let windowStart = 0
let currentWindowLoad = createEmptyStorageLoad()
let lastWindowLoad = createEmptyStorageLoad()
const peakLoads = { 读: 0, 写: 0, msPerSec: 0 }
let lastPressureReportAt = Number.NEGATIVE_INFINITY
let heavyCount = 0
let lastPressure: object | undefined

const roundMs = (ms: number) => Math.round(ms * 100) / 100

/**
 * Sorts by total time, not by the longest access, so two reads of 30 ms rank above a single one of
 * 50 ms.
 */
const getSlowestKeys = (costs: Map<string, StorageAccessCost>, limit: number) =>
  [...costs]
    .sort(([, a], [, b]) => b.ms - a.ms)
    .slice(0, limit)
    .map(([key, { count, ms, longest }]) => ({
      key,
      ms: roundMs(ms),
      次数: count,
      单次最高: roundMs(longest),
    }))

/** If there are too many keys, removes the cheapest one, but never the new one. */
function addKeyCost(costs: Map<string, StorageAccessCost>, key: string, ms: number): void {
  costs.set(key, addAccessCost(costs.get(key) ?? NO_ACCESS_COST, ms))
  if (costs.size <= TOP_KEYS_MAX) return
  // Without this exception, a new key that is cheaper than the others would be removed at once and
  // could never add up its cost. With 12 keys stored, a thirteenth of 2 ms stays, and the cheapest
  // of the other 12 goes. If a removed key returns, it starts from zero again.
  const otherKeyCosts = [...costs].filter(([other]) => other !== key)
  costs.delete(
    otherKeyCosts.reduce((cheapest, entry) => (entry[1].ms < cheapest[1].ms ? entry : cheapest))[0],
  )
}

/**
 * Reads the current window's load and keys, so it has to run before rollStorageWindow resets them.
 */
function reportStoragePressure(totalMs: number, elapsedMs: number): void {
  // Converts the total to a rate, because windows differ in length: 60 ms is 60 ms per second in a
  // window of 1 second, but 15 in one of 4 seconds.
  const msPerSecond = Math.round(totalMs / (elapsedMs / 1_000))
  const topKeys = getSlowestKeys(windowKeys, 3)
  const { 读: reads, 写: writes } = currentWindowLoad
  heavyCount++
  lastPressure = {
    at: Date.now(),
    窗口ms: Math.round(elapsedMs),
    读次数: reads.count,
    写次数: writes.count,
    累计ms: roundMs(totalMs),
    折合ms每秒: msPerSecond,
    最耗时key: topKeys,
  }
  console.error(
    `[Freeze] 同步存储压力：${Math.round(elapsedMs)}ms 窗口内 ${reads.count} 次读 + ${writes.count} 次写，累计 ${totalMs.toFixed(1)}ms（折合 ${msPerSecond} ms/秒，同步阻塞主线程）`,
    { top: topKeys },
  )
}

/** Starts a new window if the current one has lasted for a second. Called before each access and each report. */
export function rollStorageWindow(): void {
  const now = performance.now()
  // A window ends only when this function is called, so it can last much longer than a second if
  // there are neither accesses nor timer ticks.
  const elapsedMs = now - windowStart
  if (elapsedMs < WINDOW_MS) return
  const totalMs = currentWindowLoad.读.ms + currentWindowLoad.写.ms
  const msPerSec = totalMs / (elapsedMs / 1_000)
  // The peaks of reads and writes are totals of one window, while msPerSec is adjusted to the
  // window's length.
  peakLoads.读 = Math.max(peakLoads.读, currentWindowLoad.读.ms)
  peakLoads.写 = Math.max(peakLoads.写, currentWindowLoad.写.ms)
  peakLoads.msPerSec = Math.max(peakLoads.msPerSec, msPerSec)
  // Within 30 seconds of a report, further heavy windows raise the peaks, but are neither reported
  // nor included in heavyCount.
  if (msPerSec >= STORAGE_MS_PER_SEC_WARN && now - lastPressureReportAt > REPORT_COOLDOWN_MS) {
    lastPressureReportAt = now
    reportStoragePressure(totalMs, elapsedMs)
  }
  windowStart = now
  // Keeps the finished window for getStorageLoad. The new load must be a separate object, because
  // later accesses change its entries.
  lastWindowLoad = currentWindowLoad
  currentWindowLoad = createEmptyStorageLoad()
  windowKeys.clear()
}

function measureStorageAccess<Result>(kind: StorageAccessKind, key: string, call: () => Result): Result {
  // Closes an expired window first, so that this access counts towards the new one.
  rollStorageWindow()
  const start = performance.now()
  // An access that throws is measured too, and its error still reaches the caller.
  try {
    return call()
  } finally {
    const ms = performance.now() - start
    currentWindowLoad[kind] = addAccessCost(currentWindowLoad[kind], ms)
    if (ms >= KEY_COST_MIN_MS) {
      // The prefix keeps reads and writes of the same key apart, as in "读:picture".
      for (const costs of [windowKeys, sessionKeys]) addKeyCost(costs, `${kind}:${key}`, ms)
    }
  }
}

const measureRead: MethodWrapper<StorageService['get']> = (get, key) =>
  measureStorageAccess('读', key, () => get(key))
const measureWrite: MethodWrapper<StorageService['set']> = (set, key, value) =>
  measureStorageAccess('写', key, () => set(key, value))

/** Returns the function that stops the measuring. */
export function startMeasuringStorage(): () => void {
  // Without this, the first window would seem to have begun at time 0, and its load would be
  // spread over all the time since then.
  windowStart = performance.now()
  const cleanups = [
    wrapMethod(platform.storage, 'get', measureRead),
    wrapMethod(platform.storage, 'set', measureWrite),
  ]
  return () => {
    for (const cleanUp of cleanups) cleanUp?.()
  }
}

/** Returns the accesses of the last complete window, and the most expensive keys of the current one. */
export const getStorageLoad = () => ({
  readsPerSec: lastWindowLoad.读.count,
  writesPerSec: lastWindowLoad.写.count,
  readMsPerSec: roundMs(lastWindowLoad.读.ms),
  writeMsPerSec: roundMs(lastWindowLoad.写.ms),
  topKeys: getSlowestKeys(windowKeys, 5),
})

/**
 * Combines three time spans: the reads and writes of the last finished window, the peaks, and the
 * keys and reports of the whole session. The keys are at most the 12 that addKeyCost has kept.
 */
export const getStorageStats = () => ({
  上一秒读: lastWindowLoad.读.count,
  上一秒写: lastWindowLoad.写.count,
  上一秒读耗时ms: roundMs(lastWindowLoad.读.ms),
  上一秒写耗时ms: roundMs(lastWindowLoad.写.ms),
  历史峰值读ms: roundMs(peakLoads.读),
  历史峰值写ms: roundMs(peakLoads.写),
  历史峰值ms每秒: Math.round(peakLoads.msPerSec),
  本次运行累计耗时最高的key: getSlowestKeys(sessionKeys, TOP_KEYS_MAX),
  上次压力告警: lastPressure ?? '无',
  压力告警次数: heavyCount,
})
