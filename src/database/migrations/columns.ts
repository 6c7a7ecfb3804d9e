/** Adds the columns that an existing table lacks. */
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import { type Column, type Columns, model } from '@/database/schema'
import { buildAddColumnType } from '@/database/table-sql'
import { runQueuedSqliteWriteStatement as executeSql } from '@/database/write-queue'

export const SOFT_DELETE_COLUMNS = {
  is_deleted: 'INTEGER DEFAULT 0',
  delete_time: 'INTEGER',
  log_data: 'TEXT',
}

/** None for a table that is missing or can't be read. */
export async function getTableColumns(table: string): Promise<string[]> {
  const info = sqlModel<{ name: string }>(`PRAGMA table_info(${quote(table)})`)
  const rows = await info.catch(() => [])
  return rows.map(({ name }) => name)
}

export const checkColumnExists = async (table: string, column: string): Promise<boolean> =>
  (await getTableColumns(table)).includes(column)

/** False when the column is still missing; a failure never stops a migration. */
export async function addColumn(table: string, column: string, type = 'TEXT'): Promise<boolean> {
  try {
    if (await checkColumnExists(table, column)) return true
    await executeSql(`ALTER TABLE ${quote(table)} ADD COLUMN ${quote(column)} ${type}`)
    return true
  } catch (error) {
    console.error(`❌ 添加字段 ${table}.${column} 失败:`, error)
    return false
  }
}

async function addDeclaredColumn(table: string, name: string, column: Column): Promise<boolean> {
  if (typeof column === 'object' && column.primaryKey) {
    console.error(`[结构对齐] ${table}.${name} 是主键且缺失，无法用 ADD COLUMN 修复`)
    return false
  }
  return addColumn(table, name, buildAddColumnType(column))
}

/** Gives every existing table the columns that the schema declares; answers how many came and how many couldn't. */
export async function ensureColumnsFromModel(): Promise<{ added: number; failed: number }> {
  const count = { added: 0, failed: 0 }
  for (const [table, columns] of Object.entries<Columns>(model)) {
    const present = await getTableColumns(table)
    if (!present.length) continue
    for (const [name, column] of Object.entries(columns)) {
      if (present.includes(name)) continue
      count[(await addDeclaredColumn(table, name, column)) ? 'added' : 'failed']++
    }
  }
  return count
}

/** For migrations whose tables may be older than soft deletion; answers how many columns were missing. */
export async function ensureSoftDeleteColumns(): Promise<number> {
  let changed = 0
  for (const table of Object.keys(businessTables)) {
    for (const [column, type] of Object.entries(SOFT_DELETE_COLUMNS)) {
      if (await checkColumnExists(table, column)) continue
      await addColumn(table, column, type)
      changed++
    }
  }
  return changed
}

export async function dropColumn(table: string, column: string): Promise<boolean> {
  if (!(await checkColumnExists(table, column))) return true
  try {
    await executeSql(`ALTER TABLE ${quote(table)} DROP COLUMN ${quote(column)}`)
    return true
  } catch (error) {
    console.warn(`删除字段 ${table}.${column} 失败:`, error)
    return false
  }
}
