/** Records each time that the page's thread was busy for so long that a tap went unanswered. */
import { formatTimeOfDay } from '@/common/dates'
import { createRingBuffer } from '@/common/ring'
import { exposeToConsole } from '@/logging/debug-hooks'
import { governor } from '@/logging/governor'
import { getPageStack } from '@/navigation/page-stack'
import { getOpenOverlays } from '../overlays'
import { countPendingWork, heapMB, runSec } from '../readings'
import { getStorageLoad } from './storage-load'

const STALL_THRESHOLD_MS = 500
const REPORT_THROTTLE_MS = 15_000
const CAPACITY = 100

function describeStall(driftMs: number) {
  const { depth, paths } = getPageStack()
  return {
    at: Date.now(),
    runSec: runSec(),
    driftMs,
    page: { depth, top: paths.at(-1) ?? '' },
    ...heapMB(),
    ...countPendingWork(),
    overlay: getOpenOverlays(),
    storage: getStorageLoad(),
  }
}

const records = createRingBuffer<ReturnType<typeof describeStall>>(CAPACITY)
const stats = { stalls: 0, worstMs: 0, totalStallMs: 0 }
let lastReport = Number.NEGATIVE_INFINITY
let merged = 0

export function recordStall(lateMs: number): void {
  if (lateMs < STALL_THRESHOLD_MS) return
  governor.noteStall(lateMs)
  const record = describeStall(lateMs)
  records.add(record)
  stats.stalls++
  stats.worstMs = Math.max(stats.worstMs, lateMs)
  stats.totalStallMs += lateMs
  if (performance.now() - lastReport < REPORT_THROTTLE_MS) {
    merged++
    return
  }
  lastReport = performance.now()
  const others = merged ? `（另有 ${merged} 次同类停顿被合并）` : ''
  merged = 0
  console.error(`[StallWatch] 主线程停顿 ${lateMs}ms @${record.runSec}s${others}`, record)
}

export const getStallStats = () => ({ ...stats, recorded: records.last().length })

export function getStallText(count = 20): string {
  const taken = records.last(count)
  if (!taken.length) return '(未记录到主线程停顿)'
  const { stalls, worstMs, totalStallMs } = stats
  return [
    `主线程停顿记录：${stalls} 次，最坏 ${worstMs}ms，累计 ${totalStallMs}ms，运行 ${runSec()}s`,
    ...taken.map(
      (record) => `${formatTimeOfDay(record.at)} drift=${record.driftMs}ms ${JSON.stringify(record)}`,
    ),
  ].join('\n')
}

exposeToConsole({
  __stall(count?: number) {
    console.log(records.last(count))
    return getStallStats()
  },
  __stallText: getStallText,
  __stallClear() {
    records.clear()
    merged = 0
  },
})
