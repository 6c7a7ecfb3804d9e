/** Saves a record from a page. Other changes that were made to the row while the page was open are kept. */
import { generateLocalRowId } from '@/common/row-ids'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import type { RowValues, TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { mergeRecords } from './merge'
import { parseRecord, type StoredRecord } from './stored-record'
import { UserFacingError } from './user-facing-errors'
import { getChanges } from './versions'

export type RecordId = number | string

/** Three versions of an edited record. The doctor's changes are the difference between `shown` and `now`. */
export interface RecordEdit {
  /** Identifies the row or the entry in a list. Undefined for a new record. */
  id?: RecordId
  /** The record in the row when the page was opened. */
  read: StoredRecord
  /** The record as first shown, including values that the page had added by itself. */
  shown: StoredRecord
  /** The record with the doctor's changes. */
  now: StoredRecord
}

export interface SavedRecord {
  id: RecordId
  /** The record that the page shows after the save. It can contain newer values from the row. */
  record: StoredRecord
  /** The record as it is stored in the row. */
  read: StoredRecord
  /** Message for the doctor, if there is more to say than that the record was saved. */
  told?: string
}

export interface SavedRow extends SavedRecord {
  id: number
}

export const isEdited = ({ shown, now }: Omit<RecordEdit, 'id'>): boolean =>
  Object.keys(getChanges(shown, now)).length > 0

/** Merges lists row by row. Use it for lists that were changed both on the page and in the stored record. */
export function mergeLists(
  keys: readonly string[],
  { now, shown }: Pick<RecordEdit, 'now' | 'shown'>,
  stored: StoredRecord,
): StoredRecord {
  const [pageLists, storedLists, shownLists] = [now, stored, shown].map((version) =>
    Object.fromEntries(keys.map((key) => [key, version[key]])),
  )
  return mergeRecords(pageLists!, storedLists!, [shownLists])
}

/**
 * Merges the record on the page with the stored one. The doctor's changes win over others that were made while the page
 * was open. Lists that both sides have changed, such as household members, are merged row by row.
 */
export function mergeEdit({ read, shown, now }: Omit<RecordEdit, 'id'>, stored: StoredRecord): StoredRecord {
  const pageChanges = getChanges(shown, now)
  const rowChanges = getChanges(read, stored)
  const listKeys = Object.keys(pageChanges).filter(
    (key) => key in rowChanges && Array.isArray(pageChanges[key]),
  )
  return { ...now, ...rowChanges, ...pageChanges, ...mergeLists(listKeys, { now, shown }, stored) }
}

interface SaveOptions<Table extends BusinessTableName> {
  table: Table
  edit: RecordEdit
  /** Converts the row to a record with the page's keys. */
  toRecord?: (row: TableRow<Table>) => StoredRecord | undefined
  /**
   * Returns the row to write to. It can be another one than the opened row, if the resident already has such a record.
   */
  findTargetRow?: (tx: Tx, row?: TableRow<Table>) => Promise<TableRow<Table> | undefined>
  /** Returns the record to write. `stored` is undefined if the record gets a new row. */
  mergeWithRow?: (edit: RecordEdit, stored?: StoredRecord, row?: TableRow<Table>) => StoredRecord
  /** Returns the row's columns. Unless they contain another upload status, the record waits for its upload. */
  columns: (record: StoredRecord, row?: TableRow<Table>) => RowValues<Table>
  /** Error message if the row was deleted while the page was open. */
  deletedMessage?: string
  /** Updates other records in the same transaction, so that all changes are saved or none. */
  updateRelatedRecords?: (tx: Tx, before: StoredRecord, record: StoredRecord) => Promise<void>
}

const mergeWithStoredRecord = (edit: RecordEdit, stored?: StoredRecord) =>
  stored ? mergeEdit(edit, stored) : edit.now

/**
 * Saves the record, and returns the row from before the save as `before`. Writes nothing if the doctor hasn't changed
 * anything: the record would wait for an upload, and newer values from the server wouldn't replace it.
 */
export function saveRecord<Table extends BusinessTableName>({
  table,
  edit,
  toRecord = (row) => parseRecord('data' in row && row.data),
  findTargetRow = async (_tx, row) => row,
  mergeWithRow = mergeWithStoredRecord,
  columns: toColumns,
  deletedMessage,
  updateRelatedRecords,
}: SaveOptions<Table>): Promise<SavedRow & { before?: TableRow<Table> }> {
  const { label, key, status, hasLastTime } = businessTables[table]
  const toRowValues = (record: StoredRecord, row?: TableRow<Table>): RowValues<Table> => ({
    [status]: '未上传',
    reason: '',
    ...(hasLastTime && { lastTime: Date.now() }),
    ...toColumns(record, row),
  })
  return runInTransaction(async (tx) => {
    const condition = `${key} = ? AND ${notDeletedCondition()}`
    const [openedRow] =
      edit.id === undefined ? [] : await tx.findModel<TableRow<Table>>(table, condition, [edit.id])
    if (edit.id !== undefined && !openedRow)
      throw new UserFacingError(deletedMessage ?? `这份${label}已不存在，可能已被删除`)
    const row = await findTargetRow(tx, openedRow)
    if (!row) {
      const id = generateLocalRowId()
      const record = mergeWithRow(edit)
      await tx.addModel(table, { ...toRowValues(record), [key]: id })
      return { id, record, read: record }
    }
    const id = Number((row as Record<string, unknown>)[key])
    const storedRecord = toRecord(row) ?? {}
    const record = mergeWithRow(edit, storedRecord, row)
    // A row with a `reason` was refused, held back or recovered. Saving it unchanged means that it should be uploaded
    // again.
    if (openedRow && !isEdited(edit) && !row.reason) return { id, record, read: storedRecord, before: row }
    await tx.editRow(table, id, toRowValues(record, row))
    await updateRelatedRecords?.(tx, storedRecord, record)
    return { id, record, read: record, before: row }
  })
}
