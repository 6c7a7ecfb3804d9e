/** Records when the main thread was too busy to respond to taps. */
import { formatTimeOfDay } from '@/common/dates'
import { createRingBuffer } from '@/common/ring-buffer'
import { exposeToConsole } from '@/logging/debug-hooks'
import { logGovernor } from '@/logging/governor'
import { getPageStack } from '@/navigation/page-stack'
import { getOpenOverlays } from '../overlays'
import { countPendingWork, getSecondsSinceStart, readHeapMB } from '../readings'
import { getStorageLoad } from './storage-load'

const STALL_THRESHOLD_MS = 500
const REPORT_THROTTLE_MS = 15_000
const MAX_STALL_RECORDS = 100

/**
 * Describes the state right after the stall, since nothing could run during it. The storage load
 * is the best hint at the cause, as it lists the slowest keys of the current window.
 */
function createStallRecord(driftMs: number) {
  const { depth, paths } = getPageStack()
  return {
    at: Date.now(),
    runSec: getSecondsSinceStart(),
    driftMs,
    page: { depth, top: paths.at(-1) ?? '' },
    ...readHeapMB(),
    ...countPendingWork(),
    overlay: getOpenOverlays(),
    storage: getStorageLoad(),
  }
}

/**
 * Holds only the latest 100 records, while the totals below go on counting. "recorded" can
 * therefore be smaller than "stalls".
 */
const stallRecords = createRingBuffer<ReturnType<typeof createStallRecord>>(MAX_STALL_RECORDS)
const stallStats = { stalls: 0, worstMs: 0, totalStallMs: 0 }
/**
 * Negative infinity lets the first stall be reported even within 15 seconds of the start.
 */
let lastStallReportAt = Number.NEGATIVE_INFINITY
let unreportedStallCount = 0

export function recordStall(lateMs: number): void {
  if (lateMs < STALL_THRESHOLD_MS) return
  // Comes before the throttling, so that the governor learns of each stall, even if its report is
  // merged.
  logGovernor.noteStall(lateMs)
  const record = createStallRecord(lateMs)
  stallRecords.add(record)
  stallStats.stalls++
  stallStats.worstMs = Math.max(stallStats.worstMs, lateMs)
  stallStats.totalStallMs += lateMs
  // Only the message is throttled, as the record and the totals are already stored. Merged stalls
  // are mentioned in the next report, but no timer triggers one, so they stay unmentioned until
  // another stall occurs after the 15 seconds. The interval starts at the last report, so a series
  // of stalls can't postpone the next one forever.
  if (performance.now() - lastStallReportAt < REPORT_THROTTLE_MS) {
    unreportedStallCount++
    return
  }
  lastStallReportAt = performance.now()
  const unreportedStallNote = unreportedStallCount ? `（另有 ${unreportedStallCount} 次同类停顿被合并）` : ''
  // Reset only after the note was built from it.
  unreportedStallCount = 0
  console.error(`[StallWatch] 主线程停顿 ${lateMs}ms @${record.runSec}s${unreportedStallNote}`, record)
}

export const getStallStats = () => ({ ...stallStats, recorded: stallRecords.last().length })

/**
 * The heading shows the totals since the start, but the lines below it show only the last records,
 * 20 by default. Each line ends with the whole record as JSON.
 */
export function getStallText(count = 20): string {
  const lastRecords = stallRecords.last(count)
  if (!lastRecords.length) return '(未记录到主线程停顿)'
  const { stalls, worstMs, totalStallMs } = stallStats
  return [
    `主线程停顿记录：${stalls} 次，最坏 ${worstMs}ms，累计 ${totalStallMs}ms，运行 ${getSecondsSinceStart()}s`,
    ...lastRecords.map(
      (record) => `${formatTimeOfDay(record.at)} drift=${record.driftMs}ms ${JSON.stringify(record)}`,
    ),
  ].join('\n')
}

exposeToConsole({
  __stall(count?: number) {
    console.log(stallRecords.last(count))
    return getStallStats()
  },
  __stallText: getStallText,
  __stallClear() {
    stallRecords.clear()
    unreportedStallCount = 0
  },
})
