/** Measures how long the page's thread spends on stored values: reading or writing a large one again and again blocks it. */
import { platform, type StorageService } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'

const WINDOW_MS = 1_000
const STORAGE_MS_PER_SEC_WARN = 50
const REPORT_COOLDOWN_MS = 30_000
/** A shorter call is counted, but not laid to its key's charge. */
const KEY_COST_MIN_MS = 2
const TOP_KEYS_MAX = 12

interface Cost {
  count: number
  ms: number
  longest: number
}
type Kind = '读' | '写'

const NOTHING: Cost = { count: 0, ms: 0, longest: 0 }
const noLoad = (): Record<Kind, Cost> => ({ 读: NOTHING, 写: NOTHING })
const add = ({ count, ms, longest }: Cost, took: number): Cost => ({
  count: count + 1,
  ms: ms + took,
  longest: Math.max(longest, took),
})

const windowKeys = new Map<string, Cost>()
const sessionKeys = new Map<string, Cost>()
let windowStart = 0
let current = noLoad()
let last = noLoad()
const peaks = { 读: 0, 写: 0, msPerSec: 0 }
let reportedAt = Number.NEGATIVE_INFINITY
let heavyCount = 0
let lastPressure: object | undefined

const hundredths = (ms: number) => Math.round(ms * 100) / 100

const topKeys = (costs: Map<string, Cost>, most: number) =>
  [...costs]
    .sort(([, a], [, b]) => b.ms - a.ms)
    .slice(0, most)
    .map(([key, { count, ms, longest }]) => ({
      key,
      ms: hundredths(ms),
      次数: count,
      单次最高: hundredths(longest),
    }))

/** When there are too many keys, the cheapest of the others goes. */
function charge(costs: Map<string, Cost>, key: string, ms: number): void {
  costs.set(key, add(costs.get(key) ?? NOTHING, ms))
  if (costs.size <= TOP_KEYS_MAX) return
  const others = [...costs].filter(([other]) => other !== key)
  costs.delete(others.reduce((least, one) => (one[1].ms < least[1].ms ? one : least))[0])
}

function reportPressure(total: number, elapsed: number): void {
  const perSecond = Math.round(total / (elapsed / 1_000))
  const top = topKeys(windowKeys, 3)
  const { 读: reads, 写: writes } = current
  heavyCount++
  lastPressure = {
    at: Date.now(),
    窗口ms: Math.round(elapsed),
    读次数: reads.count,
    写次数: writes.count,
    累计ms: hundredths(total),
    折合ms每秒: perSecond,
    最耗时key: top,
  }
  console.error(
    `[Freeze] 同步存储压力：${Math.round(elapsed)}ms 窗口内 ${reads.count} 次读 + ${writes.count} 次写，累计 ${total.toFixed(1)}ms（折合 ${perSecond} ms/秒，同步阻塞主线程）`,
    { top },
  )
}

/** A window ends with the first call, or the first look at it, after its second is over. */
export function rollStorageWindow(): void {
  const now = performance.now()
  const elapsed = now - windowStart
  if (elapsed < WINDOW_MS) return
  const total = current.读.ms + current.写.ms
  const msPerSec = total / (elapsed / 1_000)
  peaks.读 = Math.max(peaks.读, current.读.ms)
  peaks.写 = Math.max(peaks.写, current.写.ms)
  peaks.msPerSec = Math.max(peaks.msPerSec, msPerSec)
  if (msPerSec >= STORAGE_MS_PER_SEC_WARN && now - reportedAt > REPORT_COOLDOWN_MS) {
    reportedAt = now
    reportPressure(total, elapsed)
  }
  windowStart = now
  last = current
  current = noLoad()
  windowKeys.clear()
}

function measure<Result>(kind: Kind, key: string, call: () => Result): Result {
  rollStorageWindow()
  const start = performance.now()
  try {
    return call()
  } finally {
    const ms = performance.now() - start
    current[kind] = add(current[kind], ms)
    if (ms >= KEY_COST_MIN_MS) {
      for (const costs of [windowKeys, sessionKeys]) charge(costs, `${kind}:${key}`, ms)
    }
  }
}

const measureRead: MethodWrapper<StorageService['get']> = (get, key) => measure('读', key, () => get(key))
const measureWrite: MethodWrapper<StorageService['set']> = (set, key, value) =>
  measure('写', key, () => set(key, value))

/** Answers what ends it. */
export function measureStorage(): () => void {
  windowStart = performance.now()
  const ends = [
    wrapMethod(platform.storage, 'get', measureRead),
    wrapMethod(platform.storage, 'set', measureWrite),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}

/** Of the last whole window, and what was dearest in the one that runs. */
export const getStorageLoad = () => ({
  readsPerSec: last.读.count,
  writesPerSec: last.写.count,
  readMsPerSec: hundredths(last.读.ms),
  writeMsPerSec: hundredths(last.写.ms),
  topKeys: topKeys(windowKeys, 5),
})

export const describeStorage = () => ({
  上一秒读: last.读.count,
  上一秒写: last.写.count,
  上一秒读耗时ms: hundredths(last.读.ms),
  上一秒写耗时ms: hundredths(last.写.ms),
  历史峰值读ms: hundredths(peaks.读),
  历史峰值写ms: hundredths(peaks.写),
  历史峰值ms每秒: Math.round(peaks.msPerSec),
  本次运行累计耗时最高的key: topKeys(sessionKeys, TOP_KEYS_MAX),
  上次压力告警: lastPressure ?? '无',
  压力告警次数: heavyCount,
})
