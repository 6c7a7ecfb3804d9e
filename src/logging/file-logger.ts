/**
 * Writes log lines to files, one JSON object a line. Callers never wait: lines gather in memory and are appended
 * in batches, those of one prefix strictly in order.
 */
import { platform } from '@/platform'
import { exposeToConsole } from './debug-hooks'
import { governor, type LogLevel } from './governor'
import {
  appendToLog,
  byteLength,
  type DateRange,
  deleteExpiredLogs,
  deleteLogs,
  logFileName,
  logPath,
  readLogFiles,
} from './log-files'
import { buildTruncationNote, formatLine, maskLine } from './log-line'

const LOG_PREFIX = 'app-'
const DATA_OP_PREFIX = 'data-op-'
export const JOURNAL_PREFIX = 'journal-'
const BATCH_FLUSH_MS = 500
const BATCH_MAX_LINES = 50
const MAX_PENDING_BATCHES = 12
const MAX_BATCH_BYTES = 262_144

const ranks: Record<string, number> = { debug: 0, info: 1, warn: 2, error: 3 }
const rankOf = (level: string) => ranks[level.toLowerCase()] ?? ranks.info!

interface Stream {
  lines: string[]
  timer?: ReturnType<typeof setTimeout>
  /** Batches that wait or are being written. */
  depth: number
  /** Settles when every batch so far is written or has failed; never fails itself. */
  lastWrite: Promise<void>
}

const streams = new Map<string, Stream>()
let droppedBatches = 0
let logLevel: LogLevel = 'debug'
let loggingEnabled = true
let dataOpEnabled = true
let initialized = false

/** Every journal line may be the only copy of a record, so a large batch is split and never cut. */
function splitIntoAppends(lines: string[]): string[] {
  const texts: string[] = []
  let size = Number.POSITIVE_INFINITY
  for (const line of lines) {
    const bytes = byteLength(line)
    if (size + bytes > MAX_BATCH_BYTES) {
      texts.push('')
      size = 0
    }
    texts[texts.length - 1] += line
    size += bytes
  }
  return texts
}

function cutToLimit(text: string): string {
  if (byteLength(text) <= MAX_BATCH_BYTES) return text
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(MAX_BATCH_BYTES))
  return `${text.slice(0, read)}\n${buildTruncationNote(MAX_BATCH_BYTES)}`
}

async function writeBatch(prefix: string, lines: string[]): Promise<void> {
  const texts = prefix === JOURNAL_PREFIX ? splitIntoAppends(lines) : [cutToLimit(lines.join(''))]
  for (const text of texts) await appendToLog(prefix, text)
}

function flush(prefix: string, stream: Stream): void {
  if (!stream.lines.length) return
  clearTimeout(stream.timer)
  const lines = stream.lines
  stream.lines = []
  if (stream.depth >= MAX_PENDING_BATCHES) {
    droppedBatches++
    return
  }
  stream.depth++
  stream.lastWrite = stream.lastWrite
    .then(() => writeBatch(prefix, lines))
    .catch((error) => console.error(`[FileLogger] 写入 ${prefix} 日志失败:`, error))
    .finally(() => {
      stream.depth--
    })
}

function enqueue(prefix: string, line: string): void {
  const stream = streams.get(prefix) ?? { lines: [], depth: 0, lastWrite: Promise.resolve() }
  streams.set(prefix, stream)
  stream.lines.push(line)
  if (stream.lines.length >= BATCH_MAX_LINES) flush(prefix, stream)
  else if (stream.lines.length === 1) stream.timer = setTimeout(() => flush(prefix, stream), BATCH_FLUSH_MS)
}

function log(prefix: string, level: string, tag: string, message: unknown, extra: unknown): void {
  const wanted =
    prefix === DATA_OP_PREFIX ? dataOpEnabled : loggingEnabled && rankOf(level) >= rankOf(logLevel)
  if (!wanted) return
  const critical = rankOf(level) === ranks.error
  if (!governor.admit({ channel: 'file', level: critical ? 'error' : 'info', critical, key: [tag] })) return
  enqueue(prefix, formatLine(level, tag, message, extra))
}

/** For what somebody looks for in the log: written whether logging is on or not. */
const keep = (tag: string, message: string, extra?: unknown): void =>
  enqueue(LOG_PREFIX, formatLine('INFO', tag, message, extra))

/** Queues a line that the caller has formed; journal lines always pass. */
function writeRawLine(prefix: string, text: string): void {
  if (!text) return
  let line = text
  if (prefix !== JOURNAL_PREFIX) {
    if (prefix === DATA_OP_PREFIX && !dataOpEnabled) return
    if (!governor.admit({ channel: 'file', level: 'info' })) return
    line = maskLine(text)
  }
  enqueue(prefix, line.endsWith('\n') ? line : `${line}\n`)
}

function flushAll(): void {
  for (const [prefix, stream] of streams) flush(prefix, stream)
}

async function flushAllAndWait(): Promise<void> {
  flushAll()
  // The second round catches batches that were queued while the first ones were written.
  for (let round = 0; round < 2; round++) {
    await Promise.all([...streams.values()].map((stream) => stream.lastWrite))
  }
}

/** Removes files that are past their time; once a launch. */
async function init(now = Date.now()): Promise<void> {
  if (initialized) return
  initialized = true
  await deleteExpiredLogs(now).catch((error) => console.error('[FileLogger] 清理过期日志失败:', error))
}

/** Removes the general and data-operation logs of every day; the journal stays. */
const purgeDiagnosticLogs = () =>
  deleteLogs([LOG_PREFIX, DATA_OP_PREFIX]).catch((error) =>
    console.warn('[FileLogger] 清理诊断日志失败:', error),
  )

async function readLogs(range: DateRange | number = 7, prefix = LOG_PREFIX): Promise<string> {
  await flushAllAndWait()
  return readLogFiles(range, prefix)
}

/** Hands today's file to the person; resolves with the name it got. */
async function exportFile(prefix: string, name?: string): Promise<string> {
  const fileName = logFileName(prefix)
  if ((await platform.files.size(logPath(fileName))) === undefined) throw new Error('今日暂无日志文件')
  const copyName = name || `${prefix}log-${fileName.replace(/\.log$/, '')}-${Date.now()}.log`
  return platform.files.offerDownload(logPath(fileName), copyName)
}

const countPerPrefix = (count: (stream: Stream) => number) =>
  Object.fromEntries([...streams].map(([prefix, stream]) => [prefix, count(stream)]))

export const fileLogger = {
  LOG_PREFIX,
  DATA_OP_PREFIX,
  write: (level: string, tag: string, message: unknown, extra?: unknown) =>
    log(LOG_PREFIX, level, tag, message, extra),
  info: (tag: string, message: unknown, extra?: unknown) => log(LOG_PREFIX, 'INFO', tag, message, extra),
  warn: (tag: string, message: unknown, extra?: unknown) => log(LOG_PREFIX, 'WARN', tag, message, extra),
  error: (tag: string, message: unknown, extra?: unknown) => log(LOG_PREFIX, 'ERROR', tag, message, extra),
  dataOpInfo: (tag: string, message: unknown, extra?: unknown) =>
    log(DATA_OP_PREFIX, 'INFO', tag, message, extra),
  dataOpWarn: (tag: string, message: unknown, extra?: unknown) =>
    log(DATA_OP_PREFIX, 'WARN', tag, message, extra),
  dataOpError: (tag: string, message: unknown, extra?: unknown) =>
    log(DATA_OP_PREFIX, 'ERROR', tag, message, extra),
  keep,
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
  exportLogs: (name?: string) => exportFile(LOG_PREFIX, name),
  exportDataOpLogs: (name?: string) => exportFile(DATA_OP_PREFIX, name),
  todayLogFileName: () => logFileName(LOG_PREFIX),
  getLoggerStats: () => ({
    droppedBatches,
    queueDepth: countPerPrefix((stream) => stream.depth),
    pendingLines: countPerPrefix((stream) => stream.lines.length),
  }),
}

exposeToConsole({ __fileLogStats: () => fileLogger.getLoggerStats() })
