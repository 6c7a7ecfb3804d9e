import { bumpDataVersion } from './data-version'
import { backUpDatabaseStructure } from './health/kept-structure'
import { escapeSqliteStringLiteral as quote } from './literals'
import { clearResumeCursor } from './resume-cursor'
import { columnsOf } from './schema'
import { buildCreateTableSql } from './table-sql'
import { runInTransaction } from './write-queue'

/**
 * Puts an empty table in the place of one of the schema's. All or nothing, so that the application never stands
 * without it. Its indexes and triggers, which go with a table, come back with it. The next download begins at its first
 * page.
 */
export async function rebuildTable(table: string): Promise<void> {
  const columns = columnsOf(table)
  await runInTransaction(async (tx) => {
    const belongings = await tx.sqlModel<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE type IN ('index', 'trigger') AND tbl_name = ? AND sql IS NOT NULL",
      [table],
    )
    await tx.execSql(`DROP TABLE IF EXISTS ${quote(table)}`)
    await tx.execSql(buildCreateTableSql(table, columns))
    for (const { sql } of belongings) await tx.execSql(sql)
  })
  clearResumeCursor(table)
  await backUpDatabaseStructure()
  bumpDataVersion()
}
