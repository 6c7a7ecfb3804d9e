/** Lists the indexes and tables of the local database, deletes indexes and empties tables. */
import { findBusinessTable } from '@/database/business-tables'
import { delModel, dropIndex, sqlModel } from '@/database/connection'
import { bumpDataVersion } from '@/database/data-version'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import { clearResumeCursor } from '@/database/resume-cursor'
import { databaseSchema } from '@/database/schema'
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

/** Only tables with a model can be rebuilt: not the migration list, the audit log or SQLite's own tables. */
export const canRebuild = ({ tbl_name }: SchemaObject): boolean => Object.hasOwn(databaseSchema, tbl_name)

/** Returns a text that warns how many records would be lost. */
export async function describeTableLoss(table: string): Promise<string> {
  const businessTable = findBusinessTable(table)
  const unsentCondition = businessTable
    ? `${buildUnsentCondition(businessTable)} AND ${notDeletedCondition()}`
    : '0'
  const [counts] = await sqlModel<{ total: number; unsent: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN ${unsentCondition} THEN 1 END) AS unsent FROM ${quote(table)}`,
  )
  if (!counts?.total) return `表 ${table} 是空的。`
  const lossText = `表 ${table} 的 ${counts.total} 条记录将从本机删除，不能恢复`
  return counts.unsent ? `${lossText}。其中 ${counts.unsent} 条还没有上传！` : `${lossText}。`
}

export async function deleteIndex(name: string): Promise<void> {
  await dropIndex(name)
}

/** Also deletes the table's resume cursor, so that the next download starts from the beginning. */
export async function deleteAllRows(table: string): Promise<void> {
  await delModel(table)
  clearResumeCursor(table)
  bumpDataVersion()
}
