/** Where the records of a kind wait for their upload: a table, or a list in storage. */
import { businessTables } from '@/database/business-tables'
import { model } from '@/database/schema'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { StoredRecord } from '@/records/stored'
import type { Answer, FailedRow, RowId, StoredRow, UploadKind } from '../types'
import { examList } from './exam-lists'
import { listInStorage } from './list-in-storage'
import { tableRows } from './table-rows'
import { wholeRows } from './whole-rows'

export interface StoredEntry {
  row: StoredRow
  /** Nothing when it can't be read. */
  form: StoredRecord | undefined
  /** Why it may not be sent, whatever it holds. */
  refusal?: string
}

export interface RecordStore {
  /** How many were never sent since their last change. */
  countWaiting(): Promise<number>
  read(ids: readonly RowId[], kind: UploadKind): Promise<StoredEntry[]>
  /** Says at each row why it wasn't sent, or no longer says so. */
  setReasons(rows: readonly FailedRow[]): Promise<unknown>
  /** Writes all answers or none. Answers the rows that got an identifier which another row has. */
  write(kind: UploadKind, answers: readonly Answer[]): Promise<FailedRow[]>
}

export function storeOf(name: RecordKindName): RecordStore {
  const { table, storedAs, examsIn, type }: RecordKind = recordKinds[name]
  if (storedAs) return listInStorage(storedAs)
  if (examsIn) return examList(examsIn)
  if (!table) throw new Error(`${name} has no table`)
  return 'data' in model[table] ? tableRows(businessTables[table], type) : wholeRows(businessTables[table])
}
