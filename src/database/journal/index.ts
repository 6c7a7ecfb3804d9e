/**
 * Records data operations in files beside the database. If a crash or a failed statement kept a record out of the
 * database, it is recovered from these files.
 *
 * Callers don't wait: lines are built and written on later ticks, a few at a time. If the queue overflows, a gap line
 * says how many operations are missing.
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

const RECORD_ID_KEYS = ['id', 'itemId', 'barcodeNum', 'certNumId', 'code', 'visitId', 'residentId']

const pendingOps: { table: string; action: string; data: unknown }[] = []
const journalStats = {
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
let isPaused = false
let restoreMode = false
let cachedAccount = ''

function refreshAccountCache(): string {
  const user = getUserInfo()
  cachedAccount = findFirstNonBlank([getLoginInfo().account, user.account, user.doctorInfo?.id, user.id])
  return cachedAccount
}

const getAccount = () => cachedAccount || refreshAccountCache()

function buildJournalLine(table: string, action: string, data: unknown): string {
  const serializeLine = (snapshot: JsonValue | undefined, degraded?: true) => {
    journalStats.serializeCount++
    return JSON.stringify({
      v: JOURNAL_VERSION,
      ts: Date.now(),
      tb: table,
      a: action,
      id: isRecord(data) ? findFirstNonBlank(RECORD_ID_KEYS.map((key) => data[key])) : '',
      acct: getAccount(),
      src: restoreMode ? 'restore' : 'user',
      s: snapshot,
      __degraded: degraded,
    })
  }
  let line = serializeLine(createSnapshot(data))
  if (line.length <= HARD_SNAPSHOT_CHARS) return line
  journalStats.oversized++
  journalStats.degraded++
  line = serializeLine(createReducedSnapshot(data), true)
  if (line.length <= HARD_SNAPSHOT_CHARS) return line
  journalStats.degraded++
  return serializeLine({ __degraded: true, __oversized: true }, true)
}

function writeGapLine(): void {
  const gapLine = {
    v: JOURNAL_VERSION,
    ts: Date.now(),
    tb: GAP_TABLE,
    a: 'drop',
    id: '',
    acct: getAccount(),
    src: 'system',
    dropped: droppedCount,
  }
  fileLogger.writeRawLine(JOURNAL_PREFIX, JSON.stringify(gapLine))
  journalStats.dropped += droppedCount
  droppedCount = 0
}

function writeNextLines(): void {
  if (droppedCount) writeGapLine()
  for (const { table, action, data } of pendingOps.splice(0, MAX_PER_TICK)) {
    try {
      fileLogger.writeRawLine(JOURNAL_PREFIX, buildJournalLine(table, action, data))
      journalStats.written++
      journalStats.lastWriteAt = Date.now()
    } catch (error) {
      console.warn(`「${table}」的一次操作未能记入日志`, error)
    }
  }
}

function scheduleWriting(): void {
  if (isPaused || schedulerRunning || !pendingOps.length) return
  schedulerRunning = true
  setTimeout(() => {
    schedulerRunning = false
    if (isPaused) return
    writeNextLines()
    scheduleWriting()
  })
}

export const shouldLogDataOp = (table: string) => table !== '' && !IGNORE_TABLES.has(table)

/** Doesn't copy the data: if the caller changes it before the line is built, the journal shows the change. */
export function logDataOp(table: string, action: string, data: unknown = {}): void {
  if (!shouldLogDataOp(table)) return
  journalStats.enqueued++
  if (pendingOps.length >= MAX_PENDING) {
    pendingOps.shift()
    droppedCount++
  }
  pendingOps.push({ table, action, data })
  scheduleWriting()
}

/** Writes all pending operations at once, even while the journal is paused. Returns their number. */
function drainPending(): number {
  const count = pendingOps.length
  while (pendingOps.length) writeNextLines()
  return count
}

async function readOps(days = 30): Promise<JournalOps> {
  drainPending()
  return readJournal(days)
}

const getJournalStats = () => ({
  ...journalStats,
  ...readerStats,
  pending: pendingOps.length,
  paused: isPaused,
  schedulerRunning,
  pendingDropped: droppedCount,
  fileLog: fileLogger.getLoggerStats(),
})

export const getDataOpStats = () => ({
  pending: pendingOps.length,
  dropped: journalStats.dropped + droppedCount,
  running: schedulerRunning,
  written: journalStats.written,
  serializeCount: journalStats.serializeCount,
  degraded: journalStats.degraded,
})

export const journal = {
  JOURNAL_PREFIX,
  appendOp: logDataOp,
  readOps,
  /** Operations are still collected, and written after `resume`. */
  pause() {
    isPaused = true
    return isPaused
  },
  resume() {
    isPaused = false
    scheduleWriting()
    return isPaused
  },
  drainPending,
  parseJournalLine,
  shouldLogDataOp,
  /** Marks the writes of a recovery, which must not count as the doctor's latest version of a record. */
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
