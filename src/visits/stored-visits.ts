/** Reads a resident's visits of one kind from the database. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { toText } from '@/common/values'
import { buildTypeCondition, businessTables } from '@/database/business-tables'
import { findModel, sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition, isDueVisitRow } from '@/database/unsent'
import type { FormRecord } from '@/forms/types'
import { withLocalKeys } from '@/records/server-names'
import { parseRecord } from '@/records/stored'
import { toColumns } from '@/sync/download/to-rows'
import type { VisitKind, VisitRecordKind, VisitTable } from './kind'

export type StoredVisit = Pick<
  TableRow<VisitTable>,
  'id' | 'certNumId' | 'residentName' | 'divisionId' | 'followupDate' | 'uploadStatus' | 'itemId' | 'data'
>

export const isDueVisit = (visit: StoredVisit): boolean =>
  isDueVisitRow(visit, parseRecord(visit.data)?.firstFollowUp)

type TableAndType = Pick<VisitRecordKind, 'table' | 'type'>

const NOT_DELETED_CONDITION = notDeletedCondition()

/** Returns the condition for a resident's visits, and their order: the latest comes first. */
const buildVisitsOfResidentSql = ({ type }: TableAndType) =>
  `${buildResidentCondition()} AND ${buildTypeCondition(type)} AND ${NOT_DELETED_CONDITION} ORDER BY followupDate DESC`

export async function findVisitsOf(source: TableAndType, certNumId: string): Promise<StoredVisit[]> {
  return findModel<StoredVisit>(source.table, buildVisitsOfResidentSql(source), [certNumId])
}

/**
 * Returns the values of these keys from all visits before that day. Doesn't load whole records, because they may hold
 * photos.
 */
export async function findValuesBefore(
  source: TableAndType,
  certNumId: unknown,
  day: string,
  keys: readonly string[],
): Promise<FormRecord[]> {
  const jsonFields = keys.map((key) => `'${key}', data -> '$.${key}'`).join()
  const visits = await sqlModel<{ followupDate: number; form: string }>(
    `SELECT followupDate, json_object(${jsonFields}) AS form FROM ${source.table}
     WHERE json_valid(data) AND ${buildVisitsOfResidentSql(source)}`,
    [toText(certNumId)],
  )
  return visits
    .filter(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
    .map(({ form }) => parseRecord(form) ?? {})
}

export async function findVisitById({ table }: TableAndType, id: unknown): Promise<StoredVisit | undefined> {
  const [visit] = await findModel<StoredVisit>(table, `id = ? AND ${NOT_DELETED_CONDITION}`, [id])
  return visit
}

/** Converts a row into the form's record. Returns undefined if its data can't be parsed. */
export function visitToForm(
  { name, fromStored }: Pick<VisitKind, 'name' | 'fromStored'>,
  visit: StoredVisit,
): FormRecord | undefined {
  const record = parseRecord(visit.data)
  if (!record) return undefined
  const { certNumId, residentName } = visit
  const localRecord = withLocalKeys(name, record)
  return {
    ...(fromStored?.(localRecord) ?? localRecord),
    ...(!record.certNumId && { certNumId }),
    // The name comes from the archive. The server may have another one.
    ...(residentName && { residentName }),
  }
}

/** Returns the columns of a visit that was recorded on this device, and marks it as unsent. */
export function toVisitColumns({ table, type }: TableAndType, visit: FormRecord) {
  const followupDate = parseDay(visit.followupDate) || today()
  const visitWithDays = { ...visit, followupDate, nextFlupDate: parseDay(visit.nextFlupDate) }
  const { itemId, data, ...columns } = toColumns(table, visitWithDays)
  return {
    ...columns,
    ...(type !== undefined && { type }),
    compeleteRate: toText(visit.compeleteRate),
    uploadStatus: '未上传',
    reason: '',
    lastTime: Date.now(),
  }
}

export interface VisitOption {
  id: number
  /** The day of the visit, as "2026-12-31". */
  text: string
}

/** Returns the days of all visits except the due ones, to choose from. */
export async function readVisitDates(source: TableAndType, certNumId: string): Promise<VisitOption[]> {
  const visits = await sqlModel<{ id: number; followupDate: number }>(
    `SELECT id, followupDate FROM ${source.table}
     WHERE NOT ${buildDueVisitCondition(businessTables[source.table])} AND ${buildVisitsOfResidentSql(source)}`,
    [certNumId],
  )
  return visits.map(({ id, followupDate }) => ({ id, text: storedTimeToDay(followupDate) }))
}
