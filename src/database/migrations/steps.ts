/** The steps that a migration can consist of. Each can run again without harm. */
import type { BusinessTable, BusinessTableName } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { buildCreateIndexSql } from '@/database/table-sql'
import { deleteDuplicates } from '@/database/upkeep/duplicates'
import {
  addMissingColumns,
  addMissingTablesAndColumns,
  type ColumnTypes,
  getTableColumns,
  logDatabaseError,
} from './structure'

type MigrationAction =
  | { create: string; columns: ColumnTypes }
  /** Never fails, because each start tries to add missing columns again. */
  | { addColumns: string; columns: ColumnTypes }
  | { index: string; on: string; columns: readonly string[] }
  | { dropIndex: string }
  | { align: 'all tables' }
  | { dedupe: BusinessTable }
  | { update: BusinessTableName; needs: readonly string[]; set: string; where: string }
  | { warnOf: string; warning: string }
  /** Runs an SQL statement or a function, for what the other steps can't do. */
  | { run: string | ((tx: Tx) => Promise<unknown>) }

export type MigrationStep = MigrationAction & {
  failure?: string
  /**
   * By default, a failed step fails its migration. With 'go on', the next step follows. With 'end', the migration ends
   * and counts as applied.
   */
  afterFailure?: 'go on' | 'end'
}

export interface Migration {
  version: string
  description: string
  steps: readonly MigrationStep[]
}

async function hasColumns(tx: Tx, table: string, requiredColumns: readonly string[] = []): Promise<boolean> {
  const existingColumns = await getTableColumns(tx, table)
  return existingColumns.length > 0 && requiredColumns.every((column) => existingColumns.includes(column))
}

async function runAction(tx: Tx, action: MigrationAction, version: string): Promise<void> {
  if ('create' in action) {
    const columns = Object.entries(action.columns).map(([name, type]) => `${name} ${type}`)
    await tx.execSql(`CREATE TABLE IF NOT EXISTS ${action.create} (${columns.join(', ')})`)
  } else if ('addColumns' in action) {
    await addMissingColumns(tx, action.addColumns, action.columns)
  } else if ('index' in action) {
    await tx.execSql(buildCreateIndexSql(action.on, action.index, action.columns))
  } else if ('dropIndex' in action) {
    await tx.execSql(`DROP INDEX IF EXISTS ${action.dropIndex}`)
  } else if ('align' in action) {
    const { failed } = await addMissingTablesAndColumns(tx)
    if (failed) throw new Error(`V${version} 结构对齐存在 ${failed} 个失败列，保留版本号以便下次启动重试`)
  } else if ('dedupe' in action) {
    if (await hasColumns(tx, action.dedupe.table)) await deleteDuplicates(action.dedupe, tx)
  } else if ('update' in action) {
    if (!(await hasColumns(tx, action.update, action.needs))) return
    await tx.execSql(`UPDATE ${action.update} SET ${action.set} WHERE ${action.where}`)
  } else if ('run' in action) {
    await (typeof action.run === 'string' ? tx.execSql(action.run) : action.run(tx))
  } else if (await hasColumns(tx, action.warnOf)) {
    console.warn(action.warning)
  }
}

/** If a step fails, the changes of earlier steps remain. */
export async function runMigration(tx: Tx, { version, steps }: Migration): Promise<void> {
  for (const { failure = `❌ V${version} 迁移失败`, afterFailure, ...action } of steps) {
    try {
      await runAction(tx, action, version)
    } catch (error) {
      logDatabaseError(failure, error)
      if (afterFailure === 'end') return
      if (!afterFailure) throw error
    }
  }
}
