/** Reads a resident's earlier visits of all kinds. */
import { parseTime, storedTimeToDay } from '@/common/dates'
import { isBlank } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import type { FormRecord } from '@/forms/types'
import { withLocalKeys } from '@/records/server-keys'
import { parseRecord } from '@/records/stored-record'
import { getVisitRecordKind, type VisitKindName, type VisitTable, visitKindNames } from '../kind'

export interface HistoryRecord {
  /** Unique across both tables. */
  key: string
  id: number
  kind: VisitKindName
  residentName: string
  dateText: string
  /** In milliseconds. 0 if the date can't be read. */
  sortTime: number
}

interface VisitRow {
  id: number
  type: number | string | null
  followupDate: unknown
  residentName: string | null
}

const DEFAULT_VISIT_LIMIT = 50
const MAX_VISIT_LIMIT = 200

/** Smaller values are in seconds. */
const MIN_TIMESTAMP_MS = 1e12

/** Converts a typed ID number to the stored format. */
const normalizeCertNumId = (certNumId: string) => certNumId.replace(/[\s']/g, '').toUpperCase()

function toTimestamp(value: unknown): number {
  if (isBlank(value)) return 0
  const number = Number(value)
  if (!Number.isNaN(number)) return number < MIN_TIMESTAMP_MS ? number * 1000 : number
  return parseTime(value, 'local') ?? 0
}

function toHistoryRecords(table: VisitTable, row: VisitRow): HistoryRecord[] {
  const kind = visitKindNames.find((name) => {
    const recordKind = getVisitRecordKind(name)
    return (
      recordKind.table === table && (recordKind.type === undefined || recordKind.type === Number(row.type))
    )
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

async function readVisitsFromTable(table: VisitTable, certNumId: string, limit: number) {
  const types = visitKindNames
    .map(getVisitRecordKind)
    .flatMap((recordKind) => (recordKind.table === table ? (recordKind.type ?? []) : []))
  const rows = await sqlModel<VisitRow>(
    `SELECT id, ${types.length ? 'type' : 'NULL AS type'}, followupDate, residentName FROM ${table}
      WHERE ${buildResidentCondition()} AND NOT ${buildDueVisitCondition(businessTables[table])} AND ${notDeletedCondition()}${types.length ? ` AND type IN (${types})` : ''}
      ORDER BY followupDate DESC LIMIT ?2`,
    [certNumId, limit],
  )
  return rows.flatMap((row) => toHistoryRecords(table, row))
}

/**
 * Returns the resident's visits, newest first. If one table can't be read, the visits of the other are still returned.
 */
export async function readVisitHistory(
  certNumId: string,
  limit = DEFAULT_VISIT_LIMIT,
): Promise<HistoryRecord[]> {
  const idNumber = normalizeCertNumId(certNumId)
  if (!idNumber) return []
  const limitPerTable = Math.min(Math.max(limit || DEFAULT_VISIT_LIMIT, 1), MAX_VISIT_LIMIT)
  const recordsByTable = await Promise.all(
    (['followUp', 'commonFollowUp'] as const).map((table) =>
      readVisitsFromTable(table, idNumber, limitPerTable).catch((error) => {
        console.error(`历史随访读取失败：${table}`, error)
        return []
      }),
    ),
  )
  return recordsByTable.flat().sort((a, b) => b.sortTime - a.sortTime)
}

/** Returns the visit's record with both the server's keys and the local ones. It is empty if it can't be parsed. */
export async function readVisitData({ kind, id }: HistoryRecord): Promise<FormRecord> {
  const [row] = await sqlModel<{ data: unknown }>(
    `SELECT data FROM ${getVisitRecordKind(kind).table} WHERE id = ?`,
    [id],
  )
  const record = parseRecord(row?.data) ?? {}
  return { ...record, ...withLocalKeys(kind, record) }
}
