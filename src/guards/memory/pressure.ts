/** When the application takes too much memory, and when it has been taking more and more. */
import { toMB } from '../readings'

const WARN_THRESHOLD = { jsHeapMB: 300 }
const CRITICAL_THRESHOLD = { jsHeapMB: 550 }
export const thresholds = { warn: WARN_THRESHOLD, critical: CRITICAL_THRESHOLD }

const CEILING_WARN_RATIO = 0.8
const CEILING_CRITICAL_RATIO = 0.92
export const ceilingLimits = (ceilingMB: number) => ({
  warnAtMB: Math.round(ceilingMB * CEILING_WARN_RATIO),
  criticalAtMB: Math.round(ceilingMB * CEILING_CRITICAL_RATIO),
})

const LEAK_MIN_SPAN_MS = 45 * 60_000
const LEAK_MIN_GROWTH_MB = 150
/** An older trend says nothing about now. */
const LATEST_ENTRY_MS = 5 * 60_000

type Level = 'unknown' | 'ok' | 'warn' | 'critical'

export interface Evaluation {
  level: Level
  reasons: string[]
}

/** A ceiling of 0 stands for none. */
export function evaluateAppMemoryPressure(usedBytes: number | undefined, ceilingMB: number): Evaluation {
  if (!usedBytes) return { level: 'unknown', reasons: ['浏览器没有提供内存数据'] }
  const usedMB = toMB(usedBytes)
  const { warnAtMB, criticalAtMB } = ceilingLimits(ceilingMB)
  const reasonsFor = (heapMB: number, ceilingAtMB: number, ratio: number) => [
    ...(usedMB >= heapMB ? [`JS 堆 ${usedMB}MB ≥ ${heapMB}MB`] : []),
    ...(ceilingMB && usedMB >= ceilingAtMB
      ? [`已达自设上限 ${ceilingMB}MB 的 ${ratio * 100}%（占用 ${usedMB}MB）`]
      : []),
  ]
  const critical = reasonsFor(CRITICAL_THRESHOLD.jsHeapMB, criticalAtMB, CEILING_CRITICAL_RATIO)
  if (critical.length) return { level: 'critical', reasons: critical }
  const warn = reasonsFor(WARN_THRESHOLD.jsHeapMB, warnAtMB, CEILING_WARN_RATIO)
  return { level: warn.length ? 'warn' : 'ok', reasons: warn }
}

export interface TrendEntry {
  at: number
  usedMB: number
  page: string
}

/** What has grown since 45 minutes ago, when that is a lot. The entries are in the order of time. */
export function evaluateMemoryTrend(entries: readonly TrendEntry[], now: number) {
  const newest = entries.at(-1)
  if (!newest || now - newest.at > LATEST_ENTRY_MS) return undefined
  const base = entries.findLast(({ at }) => newest.at - at >= LEAK_MIN_SPAN_MS)
  const growthMB = base ? newest.usedMB - base.usedMB : 0
  if (!base || growthMB < LEAK_MIN_GROWTH_MB) return undefined
  const spanMs = newest.at - base.at
  return {
    fromMB: base.usedMB,
    toMB: newest.usedMB,
    growthMB,
    spanMin: Math.round(spanMs / 60_000),
    mbPerHour: Math.round(growthMB / (spanMs / 3_600_000)),
    fromPage: base.page,
    toPage: newest.page,
  }
}
