/** Finds the tables and columns that the schema declares and the database lacks, and adds them. */
import { errorText } from '@/common/errors'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import type { Tx } from '@/database/operations'
import { type ColumnDefinitions, model } from '@/database/schema'
import { buildAddColumnType, buildCreateTableSql } from '@/database/table-sql'
import { fileLogger } from '@/logging/file-logger'

/** Column names with their SQL types, in order. */
export type ColumnTypes = Readonly<Record<string, string>>

type Reads = Pick<Tx, 'sqlModel'>

/** For whoever looks at the console, and for whoever gets the device's log files. */
export function logDatabaseError(what: string, error: unknown): void {
  console.error(what, error)
  fileLogger.error('SQLITE-INIT', what, { message: errorText(error) })
}

/** Of the tables that the schema declares, those that are missing or lack a column. */
export async function findIncompleteTables({ sqlModel }: Reads) {
  const tables = await sqlModel<{ name: string; columns: string }>(
    `SELECT name, (SELECT json_group_array(name) FROM pragma_table_info(tables.name)) AS columns
     FROM sqlite_master AS tables WHERE type = 'table'`,
  )
  const columnsOf = new Map(tables.map(({ name, columns }) => [name, new Set<string>(JSON.parse(columns))]))
  return Object.entries<ColumnDefinitions>(model)
    .map(([table, columns]) => ({ table, columns, present: columnsOf.get(table) }))
    .filter(({ columns, present }) => !Object.keys(columns).every((column) => present?.has(column)))
}

/** None for a table that doesn't exist. */
export async function getTableColumns({ sqlModel }: Reads, table: string): Promise<string[]> {
  const columns = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  return columns.map(({ name }) => name)
}

/** Answers how many columns came and how many couldn't. A table that doesn't exist is left alone. */
export async function addMissingColumns(tx: Tx, table: string, columns: ColumnTypes) {
  const count = { added: 0, failed: 0 }
  const present = await getTableColumns(tx, table)
  for (const [name, type] of Object.entries(columns)) {
    if (!present.length || present.includes(name)) continue
    try {
      await tx.execSql(`ALTER TABLE ${quote(table)} ADD COLUMN ${quote(name)} ${type}`)
      count.added++
    } catch (error) {
      logDatabaseError(`❌ 添加字段 ${table}.${name} 失败:`, error)
      count.failed++
    }
  }
  return count
}

/**
 * Answers how many columns existing tables were given, how many they couldn't be, and whether there was no table yet.
 * A table that can't be created leaves its own feature without data, not the whole application.
 */
export async function completeTables(tx: Tx) {
  const incomplete = await findIncompleteTables(tx)
  const missing = incomplete.filter(({ present }) => !present)
  const count = { added: 0, failed: 0, isNew: missing.length === Object.keys(model).length }
  for (const { table, columns, present } of incomplete) {
    if (!present) {
      const creation = tx.execSql(buildCreateTableSql(table, columns))
      await creation.catch((error) => logDatabaseError(`建表失败 ${table}`, error))
      continue
    }
    const types = Object.entries(columns).map(([name, column]) => [name, buildAddColumnType(column)])
    const { added, failed } = await addMissingColumns(tx, table, Object.fromEntries(types))
    count.added += added
    count.failed += failed
  }
  return count
}
