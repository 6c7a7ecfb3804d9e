/** Stores a record that was open on a page, and with it only what the doctor has changed there. */
import { generateLocalRowId } from '@/common/row-id'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import type { RowValues, TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { mergeRecords } from './join'
import { UserFacingError } from './refusal'
import { parseRecord, type StoredRecord } from './stored'
import { getChanges } from './versions'

export type RecordId = number | string

/** One record three times. What the doctor has changed is what differs between the last two. */
export interface RecordEdit {
  /** What a save changes: a row, or the entry of a list. None yet for a new record. */
  id?: RecordId
  /** As the row held it when the page was opened. */
  read: StoredRecord
  /** As the page showed it then, with what it had added by itself. */
  shown: StoredRecord
  now: StoredRecord
}

export interface SavedRecord {
  id: RecordId
  /** With which the page goes on. */
  record: StoredRecord
  /** As the row holds it. */
  read: StoredRecord
  /** What the doctor hears of it, when there is more to say than that it was saved. */
  told?: string
}

export interface SavedRow extends SavedRecord {
  id: number
}

export const isEdited = ({ shown, now }: Omit<RecordEdit, 'id'>): boolean =>
  Object.keys(getChanges(shown, now)).length > 0

/** Of these lists each row by itself, with what was changed in it since it was shown: on the page and beneath it. */
export function mergeLists(
  keys: readonly string[],
  { now, shown }: Pick<RecordEdit, 'now' | 'shown'>,
  stored: StoredRecord,
): StoredRecord {
  const [own, theirs, before] = [now, stored, shown].map((version) =>
    Object.fromEntries(keys.map((key) => [key, version[key]])),
  )
  return mergeRecords(own!, theirs!, [before])
}

/**
 * What was changed on the page wins. Everything else may have been changed in the row meanwhile, and stays so. Of a list
 * that both have changed, like the members of a household, the same holds for each of its rows.
 */
export function mergeEdit({ read, shown, now }: Omit<RecordEdit, 'id'>, stored: StoredRecord): StoredRecord {
  const edited = getChanges(shown, now)
  const changedBeneath = getChanges(read, stored)
  const lists = Object.keys(edited).filter((key) => key in changedBeneath && Array.isArray(edited[key]))
  return { ...now, ...changedBeneath, ...edited, ...mergeLists(lists, { now, shown }, stored) }
}

interface Storing<Table extends BusinessTableName> {
  table: Table
  edit: RecordEdit
  /** The record that a row holds, in the words of the page. */
  toRecord?: (row: TableRow<Table>) => StoredRecord | undefined
  /** Answers the row into which the record belongs: another one than its own when the resident has it there already. */
  place?: (tx: Tx, row?: TableRow<Table>) => Promise<TableRow<Table> | undefined>
  /** Without a row that holds `stored` it gets one of its own. */
  join?: (edit: RecordEdit, stored?: StoredRecord, row?: TableRow<Table>) => StoredRecord
  /** The row's columns. Unless they say otherwise, the record waits for its upload then. */
  columns: (record: StoredRecord, row?: TableRow<Table>) => RowValues<Table>
  /** Said when the row was deleted meanwhile. */
  gone?: string
  /** What has to change together with a stored record, or not at all. */
  along?: (tx: Tx, before: StoredRecord, record: StoredRecord) => Promise<void>
}

const joinOwn = (edit: RecordEdit, stored?: StoredRecord) => (stored ? mergeEdit(edit, stored) : edit.now)

/**
 * Writes nothing when nothing was changed: the record would wait for an upload, and keep out what the server has.
 * Answers also with the row as it was `before`, where the record has changed one.
 */
export function saveRecord<Table extends BusinessTableName>({
  table,
  edit,
  toRecord = (row) => parseRecord('data' in row && row.data),
  place = async (_tx, row) => row,
  join = joinOwn,
  columns,
  gone,
  along,
}: Storing<Table>): Promise<SavedRow & { before?: TableRow<Table> }> {
  const { label, key, status, hasLastTime } = businessTables[table]
  const toRow = (record: StoredRecord, row?: TableRow<Table>): RowValues<Table> => ({
    [status]: '未上传',
    reason: '',
    ...(hasLastTime && { lastTime: Date.now() }),
    ...columns(record, row),
  })
  return runInTransaction(async (tx) => {
    const where = `${key} = ? AND ${notDeletedCondition()}`
    const [own] = edit.id === undefined ? [] : await tx.findModel<TableRow<Table>>(table, where, [edit.id])
    if (edit.id !== undefined && !own) throw new UserFacingError(gone ?? `这份${label}已不存在，可能已被删除`)
    const row = await place(tx, own)
    if (!row) {
      const id = generateLocalRowId()
      const record = join(edit)
      await tx.addModel(table, { ...toRow(record), [key]: id })
      return { id, record, read: record }
    }
    const id = Number((row as Record<string, unknown>)[key])
    const stored = toRecord(row) ?? {}
    const record = join(edit, stored, row)
    // Who saves a record that was refused or recovered as it is wants it sent like that.
    if (own && !isEdited(edit) && !row.reason) return { id, record, read: stored, before: row }
    await tx.editRow(table, id, toRow(record, row))
    await along?.(tx, stored, record)
    return { id, record, read: record, before: row }
  })
}
