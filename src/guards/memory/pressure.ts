/** Evaluates whether the memory usage is too high, and whether it keeps growing. */
import { toMB } from '../readings'

const WARN_THRESHOLD = { jsHeapMB: 300 }
const CRITICAL_THRESHOLD = { jsHeapMB: 550 }
export const memoryThresholds = { warn: WARN_THRESHOLD, critical: CRITICAL_THRESHOLD }

const CEILING_WARN_RATIO = 0.8
const CEILING_CRITICAL_RATIO = 0.92
/**
 * A ceiling of 200 MB gives limits of 160 and 184 MB. Without a ceiling both are 0, so callers
 * have to check for one before they compare.
 */
export const getCeilingLimits = (ceilingMB: number) => ({
  warnAtMB: Math.round(ceilingMB * CEILING_WARN_RATIO),
  criticalAtMB: Math.round(ceilingMB * CEILING_CRITICAL_RATIO),
})

const LEAK_MIN_SPAN_MS = 45 * 60_000
const LEAK_MIN_GROWTH_MB = 150
/** The trend is ignored if its last entry is older. */
const MAX_TREND_ENTRY_AGE_MS = 5 * 60_000

type MemoryPressureLevel = 'unknown' | 'ok' | 'warn' | 'critical'

export interface MemoryPressureEvaluation {
  level: MemoryPressureLevel
  reasons: string[]
}

/** `ceilingMB` is 0 if there is no ceiling. */
export function evaluateAppMemoryPressure(
  usedBytes: number | undefined,
  ceilingMB: number,
): MemoryPressureEvaluation {
  // 0 is treated like a missing value, so that unreadable memory isn't taken for low usage.
  if (!usedBytes) return { level: 'unknown', reasons: ['浏览器没有提供内存数据'] }
  // The comparisons use whole megabytes, so 299.5 MB is rounded to 300 and already leads to a
  // warning.
  const usedMB = toMB(usedBytes)
  const { warnAtMB, criticalAtMB } = getCeilingLimits(ceilingMB)
  const getReasons = (heapLimitMB: number, ceilingLimitMB: number, ratio: number) => [
    ...(usedMB >= heapLimitMB ? [`JS 堆 ${usedMB}MB ≥ ${heapLimitMB}MB`] : []),
    ...(ceilingMB && usedMB >= ceilingLimitMB
      ? [`已达自设上限 ${ceilingMB}MB 的 ${ratio * 100}%（占用 ${usedMB}MB）`]
      : []),
  ]
  // Checked first, because usage above a critical limit is also above the warning limit. At 560 MB
  // without a ceiling, only the limit of 550 MB is named.
  const criticalReasons = getReasons(CRITICAL_THRESHOLD.jsHeapMB, criticalAtMB, CEILING_CRITICAL_RATIO)
  if (criticalReasons.length) return { level: 'critical', reasons: criticalReasons }
  const warnReasons = getReasons(WARN_THRESHOLD.jsHeapMB, warnAtMB, CEILING_WARN_RATIO)
  return { level: warnReasons.length ? 'warn' : 'ok', reasons: warnReasons }
}

/**
 * `at` has to come from the same clock as the `now` passed to `evaluateMemoryTrend`. The guard
 * uses `Date.now()` for both.
 */
export interface MemoryTrendEntry {
  at: number
  usedMB: number
  page: string
}

/**
 * Returns the growth over the last 45 minutes or longer, or undefined if it is below 150 MB. Expects the oldest entry
 * first.
 */
export function evaluateMemoryTrend(entries: readonly MemoryTrendEntry[], now: number) {
  const latestEntry = entries.at(-1)
  if (!latestEntry || now - latestEntry.at > MAX_TREND_ENTRY_AGE_MS) return undefined
  // Takes the newest entry that is old enough, so an earlier peak doesn't hide the growth since
  // then.
  const earlierEntry = entries.findLast(({ at }) => latestEntry.at - at >= LEAK_MIN_SPAN_MS)
  const growthMB = earlierEntry ? latestEntry.usedMB - earlierEntry.usedMB : 0
  if (!earlierEntry || growthMB < LEAK_MIN_GROWTH_MB) return undefined
  // At least 45 minutes here, so the division below can't be by zero. A growth of 150 MB in that
  // time gives 200 MB per hour.
  const spanMs = latestEntry.at - earlierEntry.at
  return {
    fromMB: earlierEntry.usedMB,
    toMB: latestEntry.usedMB,
    growthMB,
    spanMin: Math.round(spanMs / 60_000),
    mbPerHour: Math.round(growthMB / (spanMs / 3_600_000)),
    fromPage: earlierEntry.page,
    toPage: latestEntry.page,
  }
}
