/** What a migration is made of. Each step can run again without harm. */
import type { BusinessTable, BusinessTableName } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { buildCreateIndexSql } from '@/database/table-sql'
import { deleteDuplicates } from '@/database/upkeep/duplicates'
import {
  addMissingColumns,
  type ColumnTypes,
  completeTables,
  getTableColumns,
  logDatabaseError,
} from './structure'

type Action =
  | { create: string; columns: ColumnTypes }
  /** Never fails: what couldn't be added is tried again at the next start. */
  | { addColumns: string; columns: ColumnTypes }
  | { index: string; on: string; columns: readonly string[] }
  | { dropIndex: string }
  | { align: 'all tables' }
  | { dedupe: BusinessTable }
  | { update: BusinessTableName; needs: readonly string[]; set: string; where: string }
  | { warnOf: string; warning: string }
  /** For what no other step can say. */
  | { run: string | ((tx: Tx) => Promise<unknown>) }

export type MigrationStep = Action & {
  failure?: string
  /** A failed step fails its migration, unless the migration goes on or ends here and counts as applied. */
  afterFailure?: 'go on' | 'end'
}

export interface Migration {
  version: string
  description: string
  steps: readonly MigrationStep[]
}

async function hasColumns(tx: Tx, table: string, needs: readonly string[] = []): Promise<boolean> {
  const present = await getTableColumns(tx, table)
  return present.length > 0 && needs.every((column) => present.includes(column))
}

async function perform(tx: Tx, action: Action, version: string): Promise<void> {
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
    const { failed } = await completeTables(tx)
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

/** When a step fails, what the earlier ones did stays. */
export async function runMigration(tx: Tx, { version, steps }: Migration): Promise<void> {
  for (const { failure = `❌ V${version} 迁移失败`, afterFailure, ...action } of steps) {
    try {
      await perform(tx, action, version)
    } catch (error) {
      logDatabaseError(failure, error)
      if (afterFailure === 'end') return
      if (!afterFailure) throw error
    }
  }
}
