/** Reads a resident's visits of one kind from the database, and converts them between rows and form records. */
import { parseDay, storedTimeToDay, today } from '@/common/dates'
import { toText } from '@/common/values'
import { buildTypeCondition, businessTables } from '@/database/business-tables'
import { findModel, sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition, isDueVisitRow } from '@/database/unsent'
import type { FormRecord } from '@/forms/types'
import { withLocalKeys } from '@/records/server-keys'
import { parseRecord } from '@/records/stored-record'
import { toColumns } from '@/sync/download/to-rows'
import type { VisitKind, VisitRecordKind, VisitTable } from './kind'

export type StoredVisit = Pick<
  TableRow<VisitTable>,
  'id' | 'certNumId' | 'residentName' | 'divisionId' | 'followupDate' | 'uploadStatus' | 'itemId' | 'data'
>

/** Returns whether the row only says that a first visit is due. Nobody has made that visit yet. */
export const isDueVisit = (visit: StoredVisit): boolean =>
  isDueVisitRow(visit, parseRecord(visit.data)?.firstFollowUp)

type VisitTableAndType = Pick<VisitRecordKind, 'table' | 'type'>

const NOT_DELETED_CONDITION = notDeletedCondition()

/** Returns the condition and the order of a query for a resident's visits, latest first. */
const buildVisitsOfResidentSql = ({ type }: VisitTableAndType) =>
  `${buildResidentCondition()} AND ${buildTypeCondition(type)} AND ${NOT_DELETED_CONDITION} ORDER BY followupDate DESC`

export async function findVisitsOfResident(
  kind: VisitTableAndType,
  certNumId: string,
): Promise<StoredVisit[]> {
  return findModel<StoredVisit>(kind.table, buildVisitsOfResidentSql(kind), [certNumId])
}

/**
 * Returns the values of some keys from all visits before a day. Doesn't load whole records, because they may hold
 * photos.
 */
export async function findValuesBeforeDay(
  kind: VisitTableAndType,
  certNumId: unknown,
  day: string,
  keys: readonly string[],
): Promise<FormRecord[]> {
  const jsonFields = keys.map((key) => `'${key}', data -> '$.${key}'`).join()
  const visits = await sqlModel<{ followupDate: number; form: string }>(
    `SELECT followupDate, json_object(${jsonFields}) AS form FROM ${kind.table}
     WHERE json_valid(data) AND ${buildVisitsOfResidentSql(kind)}`,
    [toText(certNumId)],
  )
  return visits
    .filter(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
    .map(({ form }) => parseRecord(form) ?? {})
}

export async function findVisitById(
  { table }: VisitTableAndType,
  id: unknown,
): Promise<StoredVisit | undefined> {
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
    // The name in the column comes from the archive. The server may have another one.
    ...(residentName && { residentName }),
  }
}

/** Returns the columns of a visit that was recorded on this device, and marks it as unsent. */
export function toVisitColumns({ table, type }: VisitTableAndType, visit: FormRecord) {
  const followupDate = parseDay(visit.followupDate) || today()
  const normalizedVisit = { ...visit, followupDate, nextFlupDate: parseDay(visit.nextFlupDate) }
  const { itemId, data, ...columns } = toColumns(table, normalizedVisit)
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

/** Returns the resident's visits for the doctor to choose from, without due ones. */
export async function readVisitOptions(kind: VisitTableAndType, certNumId: string): Promise<VisitOption[]> {
  const visits = await sqlModel<{ id: number; followupDate: number }>(
    `SELECT id, followupDate FROM ${kind.table}
     WHERE NOT ${buildDueVisitCondition(businessTables[kind.table])} AND ${buildVisitsOfResidentSql(kind)}`,
    [certNumId],
  )
  return visits.map(({ id, followupDate }) => ({ id, text: storedTimeToDay(followupDate) }))
}
