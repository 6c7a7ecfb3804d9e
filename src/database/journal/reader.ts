/** Reads the journal's files and parses their lines into operations. */
import { isBlank, isRecord } from '@/common/values'
import { fileLogger, JOURNAL_PREFIX } from '@/logging/file-logger'
import type { JsonValue } from '@/platform'

export const JOURNAL_VERSION = 1
export const GAP_TABLE = '__gap__'
const LINES_BETWEEN_PAUSES = 200

export interface JournalOp {
  table: string
  action: string
  recordId: string
  snapshotObj?: JsonValue
  ts: number
  account: string
  source: string
  degraded: boolean
}

export interface JournalGap {
  gap: true
  dropped: number
  ts: number
}

/** Operations from oldest to newest. `droppedTotal` counts those that the journal has lost. */
export type JournalOps = JournalOp[] & { gaps: JournalGap[]; droppedTotal: number }

/**
 * Counts the non-empty lines that aren't JSON, summed over all reads. A line such as `5` is valid
 * JSON and doesn't count, although it is skipped.
 */
export const readerStats = { parseErrors: 0 }

export const findFirstNonBlank = (values: unknown[]) => String(values.find((value) => !isBlank(value)) ?? '')

function parseJson(text: unknown): JsonValue | undefined {
  if (typeof text !== 'string' || !text) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/**
 * Returns undefined for a line that is neither an operation nor a gap. A line with another
 * `JOURNAL_VERSION` falls through to the check for the data-operation format and ends there, so
 * raising the number would hide the lines that carry the present one.
 */
export function parseJournalLine(text: string): JournalOp | JournalGap | undefined {
  if (!text) return undefined
  const line = parseJson(text)
  if (line === undefined) readerStats.parseErrors++
  if (!isRecord(line)) return undefined
  // A missing or unreadable time becomes 0, which sorts the operation to the front.
  const ts = Number(line.ts) || 0
  if (line.v === JOURNAL_VERSION && line.tb) {
    if (line.tb === GAP_TABLE) return { gap: true, dropped: Number(line.dropped) || 0, ts }
    return {
      table: String(line.tb),
      action: findFirstNonBlank([line.a]),
      recordId: findFirstNonBlank([line.id]),
      snapshotObj: line.s,
      ts,
      account: findFirstNonBlank([line.acct]),
      source: findFirstNonBlank([line.src, 'user']),
      degraded: line.__degraded === true,
    }
  }
  // Lines of the data-operation log have another format.
  const { extra } = line
  if (line.tag !== 'DATA-OP' || !isRecord(extra) || !extra.table) return undefined
  // The snapshot is JSON inside JSON, hence the second parse. If that fails, the operation is kept
  // without a snapshot.
  return {
    table: String(extra.table),
    action: findFirstNonBlank([extra.action]),
    recordId: findFirstNonBlank([extra.recordId]),
    snapshotObj: parseJson(extra.snapshot),
    ts: Number(extra.ts) || ts,
    account: findFirstNonBlank([extra.account]),
    source: findFirstNonBlank([extra.source, 'user']),
    degraded: false,
  }
}

/**
 * A log that can't be read counts as empty, so the other one is still returned. Both are merged by
 * time, and equal times keep the order in which the lines were read. The gaps and the total are
 * properties of the array itself, so a copy made with `filter` or a spread lacks them.
 */
export async function readJournal(days: number): Promise<JournalOps> {
  const onReadFailed = (error: unknown) => {
    console.warn('读取操作日志失败', error)
    return ''
  }
  const logTexts = [
    await fileLogger.readLogs(days, JOURNAL_PREFIX).catch(onReadFailed),
    await fileLogger.readDataOpLogs(days).catch(onReadFailed),
  ]
  const ops: JournalOp[] = []
  const gaps: JournalGap[] = []
  for (const text of logTexts) {
    for (const [index, line] of text.split('\n').entries()) {
      const parsedLine = parseJournalLine(line)
      if (parsedLine) 'gap' in parsedLine ? gaps.push(parsedLine) : ops.push(parsedLine)
      // Lets other work run, because parsing a long log in one go would block the thread.
      if ((index + 1) % LINES_BETWEEN_PAUSES === 0) await new Promise((resolve) => setTimeout(resolve))
    }
  }
  ops.sort((a, b) => a.ts - b.ts)
  return Object.assign(ops, { gaps, droppedTotal: gaps.reduce((sum, { dropped }) => sum + dropped, 0) })
}
