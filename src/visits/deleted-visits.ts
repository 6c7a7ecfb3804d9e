/**
 * A new visit restores the row of a visit that was deleted for the same day. The server may still have the deleted
 * visit, and a separate record would bring it back as a duplicate.
 */
import { storedTimeToDay } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-ids'
import { toText } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import { buildTypeCondition } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import type { RowValues, TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { readUnansweredRowIds } from '@/sync/upload-attempts'
import { addRemovedDrugIds } from '@/upload/kind-parts'
import type { VisitRecordKind, VisitTable } from './kind'
import { toVisitColumns } from './stored-visits'

type VisitTableAndType = Pick<VisitRecordKind, 'table' | 'type'>

/** Keys that identify a visit, its version and its inputter on the server. */
export const SERVER_IDENTITY_KEYS = ['id', 'visitId', 'examNum', 'versionNo', 'inputter', 'inputterId']

export const NOT_DELETED_VALUES = { is_deleted: 0, delete_time: null, log_data: '' }

/**
 * Finds a visit that was deleted for this day, and that the server may still have. Skips it if another row has the same
 * server identifier.
 */
export async function findDeletedVisitOfDay(
  tx: Tx,
  { table, type }: VisitTableAndType,
  certNumId: unknown,
  followupDate: unknown,
): Promise<TableRow<VisitTable> | undefined> {
  const deletedVisits = await tx.sqlModel<TableRow<VisitTable>>(
    `SELECT * FROM ${table} AS deleted
     WHERE ${buildResidentCondition()} AND ${buildTypeCondition(type)} AND is_deleted = 1 AND (itemId <> '' OR id ${IN_LIST_SQL})
       AND NOT EXISTS (SELECT 1 FROM ${table} WHERE itemId = deleted.itemId AND ${notDeletedCondition()})
     ORDER BY delete_time DESC`,
    [toText(certNumId), readUnansweredRowIds(table)],
  )
  return deletedVisits.find((visit) => storedTimeToDay(visit.followupDate) === storedTimeToDay(followupDate))
}

/** Saves a visit that was generated from a check-up. `drugs` is the key of its drug list. */
export async function saveGeneratedVisit(
  tx: Tx,
  { type, drugs }: { type: number; drugs: string },
  record: StoredRecord,
): Promise<void> {
  const tableAndType = { table: 'followUp', type } as const
  const row: RowValues<'followUp'> = toVisitColumns(tableAndType, record)
  const deletedVisit = await findDeletedVisitOfDay(tx, tableAndType, record.certNumId, row.followupDate)
  if (!deletedVisit) {
    await tx.addModel('followUp', { id: generateLocalRowId(), ...row, data: JSON.stringify(record) })
    return
  }
  const deletedRecord = parseRecord(deletedVisit.data) ?? {}
  const serverIdentityEntries = SERVER_IDENTITY_KEYS.map((key) => [
    key,
    deletedRecord[key] ?? record[key] ?? '',
  ])
  const visit = addRemovedDrugIds(
    drugs,
    { ...record, ...Object.fromEntries(serverIdentityEntries) },
    deletedRecord,
  )
  await tx.editRow('followUp', Number(deletedVisit.id), {
    ...row,
    ...NOT_DELETED_VALUES,
    data: JSON.stringify(visit),
  })
}
