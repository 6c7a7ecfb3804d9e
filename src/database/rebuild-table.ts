import { bumpDataVersion } from './data-version'
import { backUpDatabaseStructure } from './health/structure-backup'
import { escapeSqliteStringLiteral as quote } from './literals'
import { clearResumeCursor } from './resume-cursor'
import { getColumnDefinitions } from './schema'
import { buildCreateTableSql } from './table-sql'
import { runInTransaction } from './write-queue'

/**
 * Replaces a table with an empty one, in one transaction. Its indexes and triggers are created again, and the next
 * download starts at the first page.
 */
export async function rebuildTable(table: string): Promise<void> {
  const columns = getColumnDefinitions(table)
  await runInTransaction(async (tx) => {
    const indexesAndTriggers = await tx.sqlModel<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE type IN ('index', 'trigger') AND tbl_name = ? AND sql IS NOT NULL",
      [table],
    )
    await tx.execSql(`DROP TABLE IF EXISTS ${quote(table)}`)
    await tx.execSql(buildCreateTableSql(table, columns))
    for (const { sql } of indexesAndTriggers) await tx.execSql(sql)
  })
  clearResumeCursor(table)
  await backUpDatabaseStructure()
  bumpDataVersion()
}
