/** A resident's visits of one kind, as they are stored on this device. */
import { dayOf, readDay, today } from '@/common/dates'
import { text } from '@/common/values'
import { businessTables, ofType } from '@/database/business-tables'
import { findModel, sqlModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { isAwaited, isAwaitedRow } from '@/database/unsent'
import type { FormRecord } from '@/forms/types'
import { fromServer } from '@/records/server-names'
import { readRecord } from '@/records/stored'
import { toColumns } from '@/sync/download/to-rows'
import type { VisitKind, VisitSource, VisitTable } from './kind'

export type StoredVisit = Pick<
  TableRow<VisitTable>,
  'id' | 'certNumId' | 'residentName' | 'divisionId' | 'followupDate' | 'uploadStatus' | 'itemId' | 'data'
>

/** Nobody has made it yet. */
export const isDue = (visit: StoredVisit): boolean =>
  isAwaitedRow(visit, readRecord(visit.data)?.firstFollowUp)

type Source = Pick<VisitSource, 'table' | 'type'>

const alive = notDeletedCondition()

/** Latest first. */
const ofBoth = ({ type }: Source) =>
  `${ofResident()} AND ${ofType(type)} AND ${alive} ORDER BY followupDate DESC`

export async function visitsOf(source: Source, certNumId: string): Promise<StoredVisit[]> {
  return findModel<StoredVisit>(source.table, ofBoth(source), [certNumId])
}

/** What the resident's visits before that day say under these keys. None is read whole: it may hold photographs. */
export async function valuesBefore(
  source: Source,
  certNumId: unknown,
  day: string,
  keys: readonly string[],
): Promise<FormRecord[]> {
  const fields = keys.map((key) => `'${key}', data -> '$.${key}'`).join()
  const visits = await sqlModel<{ followupDate: number; form: string }>(
    `SELECT followupDate, json_object(${fields}) AS form FROM ${source.table}
     WHERE json_valid(data) AND ${ofBoth(source)}`,
    [text(certNumId)],
  )
  return visits
    .filter(({ followupDate }) => followupDate && dayOf(followupDate) < day)
    .map(({ form }) => readRecord(form) ?? {})
}

export async function visitWithId({ table }: Source, id: unknown): Promise<StoredVisit | undefined> {
  const [visit] = await findModel<StoredVisit>(table, `id = ? AND ${alive}`, [id])
  return visit
}

/** The record as the form knows it; nothing when it can't be read. */
export function formOf(
  { name, fromStored }: Pick<VisitKind, 'name' | 'fromStored'>,
  visit: StoredVisit,
): FormRecord | undefined {
  const record = readRecord(visit.data)
  if (!record) return undefined
  const { certNumId, residentName } = visit
  const form = fromServer(name, record)
  return {
    ...(fromStored?.(form) ?? form),
    ...(!record.certNumId && { certNumId }),
    // As the archive has it, whatever the server called the resident.
    ...(residentName && { residentName }),
  }
}

/** The columns of a visit that is made here: those of a download, but for what the server calls it. It is to be sent. */
export function columnsOf({ table, type }: Source, visit: FormRecord) {
  const followupDate = readDay(visit.followupDate) || today()
  const dated = { ...visit, followupDate, nextFlupDate: readDay(visit.nextFlupDate) }
  const { itemId, data, ...columns } = toColumns(table, dated)
  return {
    ...columns,
    ...(type !== undefined && { type }),
    compeleteRate: text(visit.compeleteRate),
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
     WHERE NOT ${isAwaited(businessTables[source.table])} AND ${ofBoth(source)}`,
    [certNumId],
  )
  return visits.map(({ id, followupDate }) => ({ id, text: dayOf(followupDate) }))
}
