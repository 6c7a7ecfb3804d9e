/** A resident's visits of one kind, as they are stored on this device. */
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

/** Nobody has made it yet. */
export const isDueVisit = (visit: StoredVisit): boolean =>
  isDueVisitRow(visit, parseRecord(visit.data)?.firstFollowUp)

type Source = Pick<VisitRecordKind, 'table' | 'type'>

const alive = notDeletedCondition()

/** Latest first. */
const ofBoth = ({ type }: Source) =>
  `${buildResidentCondition()} AND ${buildTypeCondition(type)} AND ${alive} ORDER BY followupDate DESC`

export async function findVisitsOf(source: Source, certNumId: string): Promise<StoredVisit[]> {
  return findModel<StoredVisit>(source.table, ofBoth(source), [certNumId])
}

/** What the resident's visits before that day say under these keys. None is read whole: it may hold photographs. */
export async function findValuesBefore(
  source: Source,
  certNumId: unknown,
  day: string,
  keys: readonly string[],
): Promise<FormRecord[]> {
  const fields = keys.map((key) => `'${key}', data -> '$.${key}'`).join()
  const visits = await sqlModel<{ followupDate: number; form: string }>(
    `SELECT followupDate, json_object(${fields}) AS form FROM ${source.table}
     WHERE json_valid(data) AND ${ofBoth(source)}`,
    [toText(certNumId)],
  )
  return visits
    .filter(({ followupDate }) => followupDate && storedTimeToDay(followupDate) < day)
    .map(({ form }) => parseRecord(form) ?? {})
}

export async function findVisitById({ table }: Source, id: unknown): Promise<StoredVisit | undefined> {
  const [visit] = await findModel<StoredVisit>(table, `id = ? AND ${alive}`, [id])
  return visit
}

/** The record as the form knows it; nothing when it can't be read. */
export function visitToForm(
  { name, fromStored }: Pick<VisitKind, 'name' | 'fromStored'>,
  visit: StoredVisit,
): FormRecord | undefined {
  const record = parseRecord(visit.data)
  if (!record) return undefined
  const { certNumId, residentName } = visit
  const form = withLocalKeys(name, record)
  return {
    ...(fromStored?.(form) ?? form),
    ...(!record.certNumId && { certNumId }),
    // As the archive has it, whatever the server called the resident.
    ...(residentName && { residentName }),
  }
}

/** The columns of a visit that is made here: those of a download, but for what the server calls it. It is to be sent. */
export function toVisitColumns({ table, type }: Source, visit: FormRecord) {
  const followupDate = parseDay(visit.followupDate) || today()
  const dated = { ...visit, followupDate, nextFlupDate: parseDay(visit.nextFlupDate) }
  const { itemId, data, ...columns } = toColumns(table, dated)
  return {
    ...columns,
    ...(type !== undefined && { type }),
    compeleteRate: toText(visit.compeleteRate),
    uploadStatus: '未上传',
    reason: '',
    lastTime: Date.now(),
  }
}

export interface HistoryItem {
  id: number
  /** The day of the visit. */
  text: string
}

/** Of the visits that were made. */
export async function readVisitDates(source: Source, certNumId: string): Promise<HistoryItem[]> {
  const visits = await sqlModel<{ id: number; followupDate: number }>(
    `SELECT id, followupDate FROM ${source.table}
     WHERE NOT ${buildDueVisitCondition(businessTables[source.table])} AND ${ofBoth(source)}`,
    [certNumId],
  )
  return visits.map(({ id, followupDate }) => ({ id, text: storedTimeToDay(followupDate) }))
}
