/** What a migration is made of. Each step can run again without harm. */
import type { BusinessTable, BusinessTableName } from '@/database/business-tables'
import { createIndex } from '@/database/connection'
import { removeDuplicates } from '@/database/duplicates'
import { runQueuedSqliteWriteStatement as executeSql } from '@/database/write-queue'
import { addColumn, ensureColumnsFromModel, getTableColumns } from './columns'

/** Column names with their SQL types, in order. */
export type ColumnTypes = Readonly<Record<string, string>>

type Action =
  | { create: string; columns: ColumnTypes }
  /** Never fails: what couldn't be added is tried again at the next start. */
  | { addColumns: string; columns: ColumnTypes }
  | { index: string; on: string; columns: readonly string[] }
  | { align: 'all tables' }
  | { dedupe: BusinessTable }
  | { update: BusinessTableName; needs: readonly string[]; set: string; where: string }
  | { warnOf: string; warning: string }

export type Step = Action & {
  failure?: string
  /** A failed step fails its migration, unless the migration goes on or ends here and counts as applied. */
  afterFailure?: 'go on' | 'end'
}

export interface Migration {
  version: string
  description: string
  steps: readonly Step[]
}

async function hasColumns(table: string, needs: readonly string[] = []): Promise<boolean> {
  const present = await getTableColumns(table)
  return present.length > 0 && needs.every((column) => present.includes(column))
}

async function perform(action: Action, version: string): Promise<void> {
  if ('create' in action) {
    const columns = Object.entries(action.columns).map(([name, type]) => `${name} ${type}`)
    await executeSql(`CREATE TABLE IF NOT EXISTS ${action.create} (${columns.join(', ')})`)
  } else if ('addColumns' in action) {
    for (const [name, type] of Object.entries(action.columns)) await addColumn(action.addColumns, name, type)
  } else if ('index' in action) {
    await createIndex(action.on, action.index, action.columns)
  } else if ('align' in action) {
    const { failed } = await ensureColumnsFromModel()
    if (failed) throw new Error(`V${version} 结构对齐存在 ${failed} 个失败列，保留版本号以便下次启动重试`)
  } else if ('dedupe' in action) {
    if (await hasColumns(action.dedupe.table)) await removeDuplicates(action.dedupe)
  } else if ('update' in action) {
    if (!(await hasColumns(action.update, action.needs))) return
    await executeSql(`UPDATE ${action.update} SET ${action.set} WHERE ${action.where}`)
  } else if (await hasColumns(action.warnOf)) {
    console.warn(action.warning)
  }
}

export async function runMigration({ version, steps }: Migration): Promise<void> {
  for (const { failure = `❌ V${version} 迁移失败`, afterFailure, ...action } of steps) {
    try {
      await perform(action, version)
    } catch (error) {
      console.error(failure, error)
      if (afterFailure === 'end') return
      if (!afterFailure) throw error
    }
  }
}
