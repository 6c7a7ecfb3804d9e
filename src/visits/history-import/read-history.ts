/** A resident's earlier visits of all kinds. */
import { parseTime, storedTimeToDay } from '@/common/dates'
import { isBlank } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import type { FormRecord } from '@/forms/types'
import { withLocalKeys } from '@/records/server-names'
import { parseRecord } from '@/records/stored'
import { getVisitRecordKind, type VisitKindName, type VisitTable, visitKindNames } from '../kind'

export interface HistoryRecord {
  /** Unique across the tables. */
  key: string
  id: number
  kind: VisitKindName
  residentName: string
  dateText: string
  /** Epoch milliseconds; 0 for a date that can't be read. */
  sortTime: number
}

interface VisitRow {
  id: number
  type: number | string | null
  followupDate: unknown
  residentName: string | null
}

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200

/** Times below this are seconds. */
const FIRST_MILLISECONDS = 1e12

/** As ID numbers are stored, however this one was typed. */
const normalizeCertNumId = (certNumId: string) => certNumId.replace(/[\s']/g, '').toUpperCase()

function toTimestamp(value: unknown): number {
  if (isBlank(value)) return 0
  const number = Number(value)
  if (!Number.isNaN(number)) return number < FIRST_MILLISECONDS ? number * 1000 : number
  return parseTime(value, 'local') ?? 0
}

function toHistoryRecord(table: VisitTable, row: VisitRow): HistoryRecord[] {
  const kind = visitKindNames.find((name) => {
    const source = getVisitRecordKind(name)
    return source.table === table && (source.type === undefined || source.type === Number(row.type))
  })
  if (!kind) return []
  const sortTime = toTimestamp(row.followupDate)
  return [
    {
      key: `${kind}#${row.id}`,
      id: row.id,
      kind,
      residentName: row.residentName ?? '',
      dateText: sortTime ? storedTimeToDay(sortTime) : String(row.followupDate || '未知日期'),
      sortTime,
    },
  ]
}

async function readTable(table: VisitTable, certNumId: string, limit: number) {
  const types = visitKindNames
    .map(getVisitRecordKind)
    .flatMap((source) => (source.table === table ? (source.type ?? []) : []))
  const rows = await sqlModel<VisitRow>(
    `SELECT id, ${types.length ? 'type' : 'NULL AS type'}, followupDate, residentName FROM ${table}
      WHERE ${buildResidentCondition()} AND NOT ${buildDueVisitCondition(businessTables[table])} AND ${notDeletedCondition()}${types.length ? ` AND type IN (${types})` : ''}
      ORDER BY followupDate DESC LIMIT ?2`,
    [certNumId, limit],
  )
  return rows.flatMap((row) => toHistoryRecord(table, row))
}

/** Newest first. What can't be read from one table doesn't keep the other's visits from the doctor. */
export async function readHistory(certNumId: string, limit = DEFAULT_LIMIT): Promise<HistoryRecord[]> {
  const resident = normalizeCertNumId(certNumId)
  if (!resident) return []
  const rowsOfEach = Math.min(Math.max(limit || DEFAULT_LIMIT, 1), MAX_LIMIT)
  const lists = await Promise.all(
    (['followUp', 'commonFollowUp'] as const).map((table) =>
      readTable(table, resident, rowsOfEach).catch((error) => {
        console.error(`历史随访读取失败：${table}`, error)
        return []
      }),
    ),
  )
  return lists.flat().sort((a, b) => b.sortTime - a.sortTime)
}

/** The visit as it is stored, with our names for what the server calls otherwise; empty when it can't be read. */
export async function readHistoryData({ kind, id }: HistoryRecord): Promise<FormRecord> {
  const [row] = await sqlModel<{ data: unknown }>(
    `SELECT data FROM ${getVisitRecordKind(kind).table} WHERE id = ?`,
    [id],
  )
  const record = parseRecord(row?.data) ?? {}
  return { ...record, ...withLocalKeys(kind, record) }
}
