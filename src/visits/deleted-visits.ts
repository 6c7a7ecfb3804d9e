/**
 * The server still holds a visit that was deleted here, or may hold one whose upload it never answered. A new one of the
 * same day takes its place; as a record of its own it would bring the deleted one back beside it.
 */
import { storedTimeToDay } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { toText } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { buildTypeCondition } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import type { RowValues, TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { readUnansweredRowIds } from '@/sync/unanswered'
import { addRemovedDrugIds } from '@/upload/kind-parts'
import type { VisitRecordKind, VisitTable } from './kind'
import { toVisitColumns } from './stored-visits'

type Source = Pick<VisitRecordKind, 'table' | 'type'>

/** By these the server knows one particular visit. */
export const SERVER_KEYS = ['id', 'visitId', 'examNum', 'versionNo', 'inputter', 'inputterId']

export const RESTORED_COLUMNS = { is_deleted: 0, delete_time: null, log_data: '' }

export async function findDeletedVisitOfDay(
  tx: Tx,
  { table, type }: Source,
  certNumId: unknown,
  followupDate: unknown,
): Promise<TableRow<VisitTable> | undefined> {
  const deleted = await tx.sqlModel<TableRow<VisitTable>>(
    `SELECT * FROM ${table} AS deleted
     WHERE ${buildResidentCondition()} AND ${buildTypeCondition(type)} AND is_deleted = 1 AND (itemId <> '' OR id ${IN_LIST})
       AND NOT EXISTS (SELECT 1 FROM ${table} WHERE itemId = deleted.itemId AND ${notDeletedCondition()})
     ORDER BY delete_time DESC`,
    [toText(certNumId), readUnansweredRowIds(table)],
  )
  return deleted.find((visit) => storedTimeToDay(visit.followupDate) === storedTimeToDay(followupDate))
}

/** Stores a visit that begins without a page. `drugs` is the name of their list. */
export async function addVisit(
  tx: Tx,
  { type, drugs }: { type: number; drugs: string },
  record: StoredRecord,
): Promise<void> {
  const source = { table: 'followUp', type } as const
  const row: RowValues<'followUp'> = toVisitColumns(source, record)
  const deleted = await findDeletedVisitOfDay(tx, source, record.certNumId, row.followupDate)
  if (!deleted) {
    await tx.addModel('followUp', { id: generateLocalRowId(), ...row, data: JSON.stringify(record) })
    return
  }
  const former = parseRecord(deleted.data) ?? {}
  const names = SERVER_KEYS.map((key) => [key, former[key] ?? record[key] ?? ''])
  const visit = addRemovedDrugIds(drugs, { ...record, ...Object.fromEntries(names) }, former)
  await tx.editRow('followUp', Number(deleted.id), {
    ...row,
    ...RESTORED_COLUMNS,
    data: JSON.stringify(visit),
  })
}
