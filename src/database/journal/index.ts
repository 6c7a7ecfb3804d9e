/**
 * The record of every data operation, kept in files beside the database: what a crash or a failed statement kept
 * from being stored can be restored from here.
 *
 * Handing an operation over costs the caller nothing. Lines are built on later ticks, a few at a time; when the
 * queue overflows, a gap line tells readers how many operations are missing.
 */
import { isRecord } from '@/common/values'
import { getLoginInfo, getUserInfo } from '@/config/cache'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger, JOURNAL_PREFIX } from '@/logging/file-logger'
import type { JsonValue } from '@/platform'
import {
  findFirstNonBlank,
  GAP_TABLE,
  JOURNAL_VERSION,
  type JournalOps,
  parseJournalLine,
  readerStats,
  readJournal,
} from './reader'
import { createReducedSnapshot, createSnapshot, HARD_SNAPSHOT_CHARS } from './snapshot'

const MAX_PER_TICK = 25
const MAX_PENDING = 500

const IGNORE_TABLES = new Set([
  'userBehaviorLog',
  'dataOperationLog',
  'requestLog',
  'systemErrorLog',
  'audit_log',
  'system_config',
  'schema_version',
  'schema_migrations',
  'blade_region',
  'tcm_category',
  'tcm_product',
  'tcm_village_doctor',
])

const ID_KEYS = ['id', 'itemId', 'barcodeNum', 'certNumId', 'code', 'visitId', 'residentId']

const pending: { table: string; action: string; data: unknown }[] = []
const stats = {
  enqueued: 0,
  written: 0,
  dropped: 0,
  serializeCount: 0,
  degraded: 0,
  oversized: 0,
  lastWriteAt: 0,
}
let droppedCount = 0
let schedulerRunning = false
let paused = false
let restoreMode = false
let account = ''

function refreshAccountCache(): string {
  const user = getUserInfo()
  account = findFirstNonBlank([getLoginInfo().account, user.account, user.doctorInfo?.id, user.id])
  return account
}

const currentAccount = () => account || refreshAccountCache()

function buildLine(table: string, action: string, data: unknown): string {
  const serialize = (s: JsonValue | undefined, degraded?: true) => {
    stats.serializeCount++
    return JSON.stringify({
      v: JOURNAL_VERSION,
      ts: Date.now(),
      tb: table,
      a: action,
      id: isRecord(data) ? findFirstNonBlank(ID_KEYS.map((key) => data[key])) : '',
      acct: currentAccount(),
      src: restoreMode ? 'restore' : 'user',
      s,
      __degraded: degraded,
    })
  }
  let line = serialize(createSnapshot(data))
  if (line.length <= HARD_SNAPSHOT_CHARS) return line
  stats.oversized++
  stats.degraded++
  line = serialize(createReducedSnapshot(data), true)
  if (line.length <= HARD_SNAPSHOT_CHARS) return line
  stats.degraded++
  return serialize({ __degraded: true, __oversized: true }, true)
}

function writeGap(): void {
  const gap = {
    v: JOURNAL_VERSION,
    ts: Date.now(),
    tb: GAP_TABLE,
    a: 'drop',
    id: '',
    acct: currentAccount(),
    src: 'system',
    dropped: droppedCount,
  }
  fileLogger.writeRawLine(JOURNAL_PREFIX, JSON.stringify(gap))
  stats.dropped += droppedCount
  droppedCount = 0
}

function tick(): void {
  if (droppedCount) writeGap()
  for (const { table, action, data } of pending.splice(0, MAX_PER_TICK)) {
    try {
      fileLogger.writeRawLine(JOURNAL_PREFIX, buildLine(table, action, data))
      stats.written++
      stats.lastWriteAt = Date.now()
    } catch (error) {
      console.warn(`「${table}」的一次操作未能记入日志`, error)
    }
  }
}

function schedule(): void {
  if (paused || schedulerRunning || !pending.length) return
  schedulerRunning = true
  setTimeout(() => {
    schedulerRunning = false
    if (paused) return
    tick()
    schedule()
  })
}

/** Whether operations on this table are journaled. */
export const shouldLogDataOp = (table: string) => table !== '' && !IGNORE_TABLES.has(table)

/** Keeps the data by reference: the line shows it as it is when the line is built, a moment later. */
export function logDataOp(table: string, action: string, data: unknown = {}): void {
  if (!shouldLogDataOp(table)) return
  stats.enqueued++
  if (pending.length >= MAX_PENDING) {
    pending.shift()
    droppedCount++
  }
  pending.push({ table, action, data })
  schedule()
}

/** Writes everything that waits, paused or not; answers how many operations that were. */
function drainPending(): number {
  const count = pending.length
  while (pending.length) tick()
  return count
}

async function readOps(days = 30): Promise<JournalOps> {
  drainPending()
  return readJournal(days)
}

const getJournalStats = () => ({
  ...stats,
  ...readerStats,
  pending: pending.length,
  paused,
  schedulerRunning,
  pendingDropped: droppedCount,
  fileLog: fileLogger.getLoggerStats(),
})

export const getDataOpStats = () => ({
  pending: pending.length,
  dropped: stats.dropped + droppedCount,
  running: schedulerRunning,
  written: stats.written,
  serializeCount: stats.serializeCount,
  degraded: stats.degraded,
})

export const journal = {
  JOURNAL_PREFIX,
  appendOp: logDataOp,
  readOps,
  /** Operations are still taken, and written after `resume`. */
  pause() {
    paused = true
    return paused
  },
  resume() {
    paused = false
    schedule()
    return paused
  },
  drainPending,
  parseJournalLine,
  shouldLogDataOp,
  /** Marks the recovery's own writes, which must not count as the doctor's latest version of a record. */
  setRestoreMode(on: boolean) {
    restoreMode = on
  },
  refreshAccountCache,
  getJournalStats,
}

exposeToConsole({
  __journal() {
    const result = journal.getJournalStats()
    console.info(result)
    return result
  },
  __dataOpStats: getDataOpStats,
})
