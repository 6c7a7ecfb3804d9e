/*
 * Decides which store reads a record kind's rows and writes the answers back, going by the entry
 * that the kind has in `recordKinds`.
 */
import { businessTables } from '@/database/business-tables'
import { databaseSchema } from '@/database/schema'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { RecordStore } from '../types'
import { createExamStore } from './exam-lists'
import { createFormTableStore } from './form-table'
import { createPlainTableStore } from './plain-table'
import { createSpecialArchiveStore } from './special-archives'

export function getRecordStore(name: RecordKindName): RecordStore {
  const { table, storedAs, examsIn, type }: RecordKind = recordKinds[name]
  // `storedAs` and `examsIn` go before `table`, so a kind that has either of them needs no table.
  if (storedAs) return createSpecialArchiveStore(storedAs)
  if (examsIn) return createExamStore(examsIn)
  if (!table) throw new Error(`${name} has no table`)
  return 'data' in databaseSchema[table]
    ? createFormTableStore(businessTables[table], type)
    : createPlainTableStore(businessTables[table])
}
