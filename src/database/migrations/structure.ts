/** Finds the tables and columns that the schema defines but the database lacks, and adds them. */
import { errorText } from '@/common/errors'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import type { Tx } from '@/database/operations'
import { type ColumnDefinitions, databaseSchema } from '@/database/schema'
import { buildAddColumnType, buildCreateTableSql } from '@/database/table-sql'
import { fileLogger } from '@/logging/file-logger'

/** SQL types by column name. */
export type ColumnTypes = Readonly<Record<string, string>>

type DatabaseReader = Pick<Tx, 'sqlModel'>

/** Writes to the console and to the device's log files. */
export function logDatabaseError(message: string, error: unknown): void {
  console.error(message, error)
  fileLogger.error('SQLITE-INIT', message, { message: errorText(error) })
}

/** Returns the tables of the schema that are missing in the database, or that lack a column there. */
export async function findIncompleteTables({ sqlModel }: DatabaseReader) {
  const tables = await sqlModel<{ name: string; columns: string }>(
    `SELECT name, (SELECT json_group_array(name) FROM pragma_table_info(tables.name)) AS columns
     FROM sqlite_master AS tables WHERE type = 'table'`,
  )
  const columnsByTable = new Map(
    tables.map(({ name, columns }) => [name, new Set<string>(JSON.parse(columns))]),
  )
  return Object.entries<ColumnDefinitions>(databaseSchema)
    .map(([table, columns]) => ({ table, columns, existingColumns: columnsByTable.get(table) }))
    .filter(
      ({ columns, existingColumns }) => !Object.keys(columns).every((column) => existingColumns?.has(column)),
    )
}

/** Returns an empty list if the table doesn't exist. */
export async function getTableColumns({ sqlModel }: DatabaseReader, table: string): Promise<string[]> {
  const columns = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  return columns.map(({ name }) => name)
}

/** Returns how many columns were added and how many failed. Does nothing if the table doesn't exist. */
export async function addMissingColumns(tx: Tx, table: string, columns: ColumnTypes) {
  const counts = { added: 0, failed: 0 }
  const existingColumns = await getTableColumns(tx, table)
  for (const [name, type] of Object.entries(columns)) {
    if (!existingColumns.length || existingColumns.includes(name)) continue
    try {
      await tx.execSql(`ALTER TABLE ${quote(table)} ADD COLUMN ${quote(name)} ${type}`)
      counts.added++
    } catch (error) {
      logDatabaseError(`❌ 添加字段 ${table}.${name} 失败:`, error)
      counts.failed++
    }
  }
  return counts
}

/**
 * Creates missing tables and adds missing columns. Returns the number of added and failed columns, and whether the
 * database is new. A table that can't be created is only logged, because just one feature needs it.
 */
export async function addMissingTablesAndColumns(tx: Tx) {
  const incompleteTables = await findIncompleteTables(tx)
  const missingTables = incompleteTables.filter(({ existingColumns }) => !existingColumns)
  const result = { added: 0, failed: 0, isNew: missingTables.length === Object.keys(databaseSchema).length }
  for (const { table, columns, existingColumns } of incompleteTables) {
    if (!existingColumns) {
      const creation = tx.execSql(buildCreateTableSql(table, columns))
      await creation.catch((error) => logDatabaseError(`建表失败 ${table}`, error))
      continue
    }
    const columnTypes = Object.entries(columns).map(([name, column]) => [name, buildAddColumnType(column)])
    const { added, failed } = await addMissingColumns(tx, table, Object.fromEntries(columnTypes))
    result.added += added
    result.failed += failed
  }
  return result
}
