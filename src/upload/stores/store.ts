/** Where the records of a kind wait for their upload: a table, or a list in storage. */
import { businessTables } from '@/database/business-tables'
import { model } from '@/database/schema'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { RecordStore } from '../types'
import { examList } from './exam-lists'
import { listInStorage } from './list-in-storage'
import { tableRows } from './table-rows'
import { wholeRows } from './whole-rows'

export function storeOf(name: RecordKindName): RecordStore {
  const { table, storedAs, examsIn, type }: RecordKind = recordKinds[name]
  if (storedAs) return listInStorage(storedAs)
  if (examsIn) return examList(examsIn)
  if (!table) throw new Error(`${name} has no table`)
  return 'data' in model[table] ? tableRows(businessTables[table], type) : wholeRows(businessTables[table])
}
