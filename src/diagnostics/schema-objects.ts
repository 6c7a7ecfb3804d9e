/** The indexes and tables of the local database, and their removal. */
import { findBusinessTable } from '@/database/business-tables'
import { delModel, dropIndex, sqlModel } from '@/database/connection'
import { bumpDataVersion } from '@/database/data-version'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import { clearResumeCursor } from '@/database/resume-cursor'
import { model } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'

export interface SchemaObject {
  type: 'index' | 'table'
  name: string
  tbl_name: string
  sql: string | null
}

export const readIndexes = (): Promise<SchemaObject[]> =>
  sqlModel("SELECT * FROM sqlite_master WHERE type='index' AND name NOT LIKE 'sqlite_%'")

export const readTables = (): Promise<SchemaObject[]> =>
  sqlModel("SELECT * FROM sqlite_master WHERE type='table'")

/** The migration ledger, the audit log and SQLite's own tables can't be created anew from here. */
export const canRebuild = ({ tbl_name }: SchemaObject): boolean => Object.hasOwn(model, tbl_name)

/** How many records go with a table, in words. */
export async function describeTableLoss(table: string): Promise<string> {
  const entry = findBusinessTable(table)
  const unsent = entry ? `${buildUnsentCondition(entry)} AND ${notDeletedCondition()}` : '0'
  const [count] = await sqlModel<{ total: number; unsent: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN ${unsent} THEN 1 END) AS unsent FROM ${quote(table)}`,
  )
  if (!count?.total) return `表 ${table} 是空的。`
  const lost = `表 ${table} 的 ${count.total} 条记录将从本机删除，不能恢复`
  return count.unsent ? `${lost}。其中 ${count.unsent} 条还没有上传！` : `${lost}。`
}

export async function deleteIndex(name: string): Promise<void> {
  await dropIndex(name)
}

/** The next download fetches everything again instead of going on where the last one broke off. */
export async function deleteAllRows(table: string): Promise<void> {
  await delModel(table)
  clearResumeCursor(table)
  bumpDataVersion()
}
