/** The indexes and tables of the local database, and their removal. */
import { businessTables } from '@/database/business-tables'
import { delModel, dropIndex, sqlModel } from '@/database/connection'
import { bumpDataVersion } from '@/database/data-version'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import { type Columns, model } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { createTableSql } from '@/database/table-sql'
import { runInTransaction } from '@/database/write-queue'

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

const columnsOf = (table: string): Columns | undefined =>
  Object.entries(model).find(([name]) => name === table)?.[1]

/** The migration ledger, the audit log and SQLite's own tables can't be created anew from here. */
export const isReplaceable = ({ tbl_name }: SchemaObject): boolean => columnsOf(tbl_name) !== undefined

/** How many records go with a table, in words. */
export async function describeLoss(table: string): Promise<string> {
  const status = Object.values(businessTables).find((entry) => entry.table === table)?.status
  const unsent = status ? `${status} IS NOT '已上传' AND ${notDeletedCondition()}` : '0'
  const [count] = await sqlModel<{ total: number; unsent: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN ${unsent} THEN 1 END) AS unsent FROM ${quote(table)}`,
  )
  if (!count?.total) return `表 ${table} 是空的。`
  const lost = `表 ${table} 的 ${count.total} 条记录将从本机删除，不能恢复`
  return count.unsent ? `${lost}。其中 ${count.unsent} 条还没有上传！` : `${lost}。`
}

export async function removeIndex(name: string): Promise<void> {
  await dropIndex(name)
}

export async function removeRows(table: string): Promise<void> {
  await delModel(table)
  bumpDataVersion()
}

/** All or nothing, so that the application never stands without the table; its indexes come back with it. */
export async function rebuildTable(table: string): Promise<void> {
  const columns = columnsOf(table)
  if (!columns) throw new Error('请定义model')
  await runInTransaction(async (tx) => {
    const indexes = await tx.sqlModel<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE type='index' AND tbl_name = ? AND sql IS NOT NULL",
      [table],
    )
    await tx.execSql(`DROP TABLE ${quote(table)}`)
    await tx.execSql(createTableSql(table, columns))
    for (const { sql } of indexes) await tx.execSql(sql)
  })
  bumpDataVersion()
}
