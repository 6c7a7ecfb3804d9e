/** Logs a heartbeat every 20 seconds. Gaps in the log show when the application didn't respond, and for how long. */
import { formatTimeOfDay } from '@/common/dates'
import { createRingBuffer } from '@/common/ring-buffer'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getPageStack } from '@/navigation/page-stack'
import { countPendingWork, getSecondsSinceStart, readHeapMB } from './readings'
import { repeatWhileVisible } from './repeat-while-visible'

const LOG_TAG = 'UI-HEARTBEAT'
const BEAT_INTERVAL_MS = 20_000
/**
 * Compared with the delay beyond the interval: a beat 50 seconds after the last one is 30 seconds
 * late, and is a gap.
 */
const GAP_THRESHOLD_MS = 30_000
/**
 * A late beat takes two records, one for the gap and one for the beat. Without gaps, 40 records
 * stand for 800 seconds of visible time.
 */
const MAX_HEARTBEAT_RECORDS = 40

interface HeartbeatSnapshot {
  at: number
  /**
   * Seconds since the start, beside the time of day in `at`.
   */
  runSec: number
  beats: number
  depth: number
  page: string
  heapMB?: number
  census: ReturnType<typeof countPendingWork>
}
/**
 * `kind` tells which field holds the delay: `gapMs` for a gap, `lateMs` for a beat.
 */
type HeartbeatRecord = HeartbeatSnapshot & ({ kind: 'beat'; lateMs: number } | { kind: 'gap'; gapMs: number })

const heartbeatRecords = createRingBuffer<HeartbeatRecord>(MAX_HEARTBEAT_RECORDS)
/**
 * These count from the start and aren't bounded like the records. A `lastBeatAt` of 0 means that
 * there was no beat yet.
 */
const heartbeatStats = { beats: 0, gaps: 0, worstGapMs: 0, lastBeatAt: 0 }

function recordHeartbeat(lateMs: number): void {
  const { depth, paths } = getPageStack()
  // Taken once before the counters change, so the gap and beat records of one call agree. `beats`
  // is the number of earlier beats, 0 in the first record.
  const snapshot: HeartbeatSnapshot = {
    at: Date.now(),
    runSec: getSecondsSinceStart(),
    beats: heartbeatStats.beats,
    depth,
    page: paths.at(-1) ?? '',
    ...readHeapMB(),
    census: countPendingWork(),
  }
  if (lateMs >= GAP_THRESHOLD_MS) {
    heartbeatStats.gaps++
    heartbeatStats.worstGapMs = Math.max(heartbeatStats.worstGapMs, lateMs)
    const gapRecord = { kind: 'gap', gapMs: lateMs, ...snapshot } as const
    heartbeatRecords.add(gapRecord)
    fileLogger.error(LOG_TAG, `主线程停顿 ${lateMs}ms：心跳断档（这段时间 JS 没在跑）`, gapRecord)
  }
  // A late beat is still a beat, so this also runs after a gap, and its record follows that of the
  // gap.
  heartbeatStats.beats++
  heartbeatStats.lastBeatAt = snapshot.at
  const beatRecord = { kind: 'beat', lateMs, ...snapshot } as const
  heartbeatRecords.add(beatRecord)
  fileLogger.warn(LOG_TAG, '心跳', beatRecord)
}

export const getUiResponseHeartbeatState = () => ({
  ...heartbeatStats,
  lastBeatAgoMs: heartbeatStats.lastBeatAt ? Date.now() - heartbeatStats.lastBeatAt : -1,
  beatIntervalMs: BEAT_INTERVAL_MS,
  gapThresholdMs: GAP_THRESHOLD_MS,
  records: heartbeatRecords.last(),
})

function formatRecord(record: HeartbeatRecord): string {
  const time = formatTimeOfDay(record.at)
  const heap = `heap=${record.heapMB ?? '?'}MB`
  return record.kind === 'gap'
    ? `${time} 停顿 ${record.gapMs}ms ${record.page} ${heap}`
    : `${time} 心跳 ${record.page} depth=${record.depth} ${heap} 普查 ${JSON.stringify(record.census)}`
}

/**
 * `count` limits only the lines listed. The heading gives the totals since the start, so it can
 * mention gaps that are no longer shown.
 */
export function getUiResponseHeartbeatText(count = 20): string {
  const lastRecords = heartbeatRecords.last(count)
  if (!lastRecords.length) return '(暂无心跳记录：可能尚未安装，或距安装不足一个周期)'
  const { beats, gaps, worstGapMs } = heartbeatStats
  return [
    `UI 心跳：${beats} 次，停顿断档 ${gaps} 次，最坏 ${worstGapMs}ms`,
    ...lastRecords.map(formatRecord),
  ].join('\n')
}

export function installUiResponseHeartbeat(): void {
  // Each run passes on its delay in milliseconds, which decides between a normal beat and a gap.
  repeatWhileVisible(BEAT_INTERVAL_MS, recordHeartbeat)
  exposeToConsole({
    __uiHeartbeat: getUiResponseHeartbeatState,
    __uiHeartbeatText: getUiResponseHeartbeatText,
  })
}
