/**
 * Writes log lines to files, one JSON object per line. Lines are collected in memory and appended in batches, so that
 * callers never wait. Each prefix has its own files, in which the lines stay in order.
 */
import { platform } from '@/platform'
import { exposeToConsole } from './debug-hooks'
import { type LogLevel, logGovernor } from './governor'
import {
  appendToLog,
  type DateRange,
  deleteExpiredLogs,
  deleteLogsWithPrefixes,
  getByteLength,
  getLogFileName,
  getLogPath,
  readLogFiles,
} from './log-files'
import { buildTruncationNote, formatLogLine, maskLogLine } from './log-line'

const LOG_PREFIX = 'app-'
const DATA_OP_PREFIX = 'data-op-'
export const JOURNAL_PREFIX = 'journal-'
const BATCH_FLUSH_MS = 500
const BATCH_MAX_LINES = 50
const MAX_PENDING_BATCHES = 12
const MAX_BATCH_BYTES = 262_144

const LEVEL_RANKS: Record<string, number> = { debug: 0, info: 1, warn: 2, error: 3 }
const getLevelRank = (level: string) => LEVEL_RANKS[level.toLowerCase()] ?? LEVEL_RANKS.info!

interface LogQueue {
  lines: string[]
  timer?: ReturnType<typeof setTimeout>
  /** Number of batches that wait or are being written. */
  depth: number
  /** Resolves when all batches so far are written or have failed. Never rejects. */
  lastWrite: Promise<void>
}

const queueByPrefix = new Map<string, LogQueue>()
let droppedBatches = 0
let logLevel: LogLevel = 'debug'
let loggingEnabled = true
let dataOpEnabled = true
let areExpiredLogsDeleted = false

/** Splits a large batch instead of truncating it, because a journal line may be the only copy of a record. */
function splitBatch(lines: string[]): string[] {
  const parts: string[] = []
  let partBytes = Number.POSITIVE_INFINITY
  for (const line of lines) {
    const lineBytes = getByteLength(line)
    if (partBytes + lineBytes > MAX_BATCH_BYTES) {
      parts.push('')
      partBytes = 0
    }
    parts[parts.length - 1] += line
    partBytes += lineBytes
  }
  return parts
}

function truncateBatch(text: string): string {
  if (getByteLength(text) <= MAX_BATCH_BYTES) return text
  const { read: fittingLength } = new TextEncoder().encodeInto(text, new Uint8Array(MAX_BATCH_BYTES))
  return `${text.slice(0, fittingLength)}\n${buildTruncationNote(MAX_BATCH_BYTES)}`
}

async function writeBatch(prefix: string, lines: string[]): Promise<void> {
  const parts = prefix === JOURNAL_PREFIX ? splitBatch(lines) : [truncateBatch(lines.join(''))]
  for (const part of parts) await appendToLog(prefix, part)
}

function flushQueue(prefix: string, queue: LogQueue): void {
  if (!queue.lines.length) return
  clearTimeout(queue.timer)
  const lines = queue.lines
  queue.lines = []
  if (queue.depth >= MAX_PENDING_BATCHES) {
    droppedBatches++
    return
  }
  queue.depth++
  queue.lastWrite = queue.lastWrite
    .then(() => writeBatch(prefix, lines))
    .catch((error) => console.error(`[FileLogger] 写入 ${prefix} 日志失败:`, error))
    .finally(() => {
      queue.depth--
    })
}

function enqueueLine(prefix: string, line: string): void {
  const queue = queueByPrefix.get(prefix) ?? { lines: [], depth: 0, lastWrite: Promise.resolve() }
  queueByPrefix.set(prefix, queue)
  queue.lines.push(line)
  if (queue.lines.length >= BATCH_MAX_LINES) flushQueue(prefix, queue)
  else if (queue.lines.length === 1) queue.timer = setTimeout(() => flushQueue(prefix, queue), BATCH_FLUSH_MS)
}

function writeLogLine(prefix: string, level: string, tag: string, message: unknown, extra: unknown): void {
  const isEnabled =
    prefix === DATA_OP_PREFIX
      ? dataOpEnabled
      : loggingEnabled && getLevelRank(level) >= getLevelRank(logLevel)
  if (!isEnabled) return
  const isCritical = getLevelRank(level) === LEVEL_RANKS.error
  if (
    !logGovernor.admit({
      channel: 'file',
      level: isCritical ? 'error' : 'info',
      critical: isCritical,
      key: [tag],
    })
  )
    return
  enqueueLine(prefix, formatLogLine(level, tag, message, extra))
}

/** Writes the line even if logging is switched off. */
const writeAlways = (tag: string, message: string, extra?: unknown): void =>
  enqueueLine(LOG_PREFIX, formatLogLine('INFO', tag, message, extra))

/** Writes a line that the caller has formatted. Journal lines are never limited or masked. */
function writeRawLine(prefix: string, text: string): void {
  if (!text) return
  let line = text
  if (prefix !== JOURNAL_PREFIX) {
    if (prefix === DATA_OP_PREFIX && !dataOpEnabled) return
    if (!logGovernor.admit({ channel: 'file', level: 'info' })) return
    line = maskLogLine(text)
  }
  enqueueLine(prefix, line.endsWith('\n') ? line : `${line}\n`)
}

function flushAll(): void {
  for (const [prefix, queue] of queueByPrefix) flushQueue(prefix, queue)
}

async function flushAllAndWait(): Promise<void> {
  flushAll()
  // The second round waits for batches that were added during the first.
  for (let round = 0; round < 2; round++) {
    await Promise.all([...queueByPrefix.values()].map((queue) => queue.lastWrite))
  }
}

/** Deletes expired logs, once per start of the application. */
async function init(now = Date.now()): Promise<void> {
  if (areExpiredLogsDeleted) return
  areExpiredLogsDeleted = true
  await deleteExpiredLogs(now).catch((error) => console.error('[FileLogger] 清理过期日志失败:', error))
}

/** Deletes the general and the data-operation logs of all days, but keeps the journal. */
const purgeDiagnosticLogs = () =>
  deleteLogsWithPrefixes([LOG_PREFIX, DATA_OP_PREFIX]).catch((error) =>
    console.warn('[FileLogger] 清理诊断日志失败:', error),
  )

async function readLogs(range: DateRange | number = 7, prefix = LOG_PREFIX): Promise<string> {
  await flushAllAndWait()
  return readLogFiles(range, prefix)
}

/** Offers today's file as a download. Resolves with the name of the downloaded file. */
async function exportTodaysLog(prefix: string, name?: string): Promise<string> {
  const fileName = getLogFileName(prefix)
  if ((await platform.files.size(getLogPath(fileName))) === undefined) throw new Error('今日暂无日志文件')
  const downloadName = name || `${prefix}log-${fileName.replace(/\.log$/, '')}-${Date.now()}.log`
  return platform.files.offerDownload(getLogPath(fileName), downloadName)
}

const getCountsByPrefix = (getCount: (queue: LogQueue) => number) =>
  Object.fromEntries([...queueByPrefix].map(([prefix, queue]) => [prefix, getCount(queue)]))

export const fileLogger = {
  LOG_PREFIX,
  DATA_OP_PREFIX,
  write: (level: string, tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(LOG_PREFIX, level, tag, message, extra),
  info: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(LOG_PREFIX, 'INFO', tag, message, extra),
  warn: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(LOG_PREFIX, 'WARN', tag, message, extra),
  error: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(LOG_PREFIX, 'ERROR', tag, message, extra),
  dataOpInfo: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(DATA_OP_PREFIX, 'INFO', tag, message, extra),
  dataOpWarn: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(DATA_OP_PREFIX, 'WARN', tag, message, extra),
  dataOpError: (tag: string, message: unknown, extra?: unknown) =>
    writeLogLine(DATA_OP_PREFIX, 'ERROR', tag, message, extra),
  writeAlways,
  writeRawLine,
  flushAll,
  flushAllAndWait,
  setLevel(level: LogLevel = 'debug') {
    logLevel = level
  },
  setEnabled(on: boolean) {
    loggingEnabled = on
  },
  setDataOpEnabled(on: boolean) {
    dataOpEnabled = on
  },
  init,
  purgeDiagnosticLogs,
  readLogs,
  readDataOpLogs: (days = 30) => readLogs(days, DATA_OP_PREFIX),
  exportLogs: (name?: string) => exportTodaysLog(LOG_PREFIX, name),
  exportDataOpLogs: (name?: string) => exportTodaysLog(DATA_OP_PREFIX, name),
  todayLogFileName: () => getLogFileName(LOG_PREFIX),
  getLoggerStats: () => ({
    droppedBatches,
    queueDepth: getCountsByPrefix((queue) => queue.depth),
    pendingLines: getCountsByPrefix((queue) => queue.lines.length),
  }),
}

exposeToConsole({ __fileLogStats: () => fileLogger.getLoggerStats() })
