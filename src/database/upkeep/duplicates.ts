/** Deletes duplicates of a record that earlier downloads have left. */
import { type BusinessTable, buildNotEmptyCondition } from '../business-tables'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { buildUnsentCondition } from '../unsent'
import { runQueuedSqliteWriteStatement } from '../write-queue'

/**
 * Returns SQL terms that rank the duplicates of a record: unsent changes first, then rows that the server knows, then
 * other undeleted ones. Of equal rows, the longest one comes first, because only it may have the pictures, and then the
 * latest. The length of households doesn't count, because they have no pictures.
 */
export function buildDuplicateRanking(entry: BusinessTable): string[] {
  const { itemId, headKey } = entry
  const rank = `CASE
    WHEN NOT ${notDeletedCondition()} THEN 0
    WHEN ${buildUnsentCondition(entry)} THEN 3
    WHEN ${itemId ? buildNotEmptyCondition('itemId') : 'true'} THEN 2
    ELSE 1
  END`
  return headKey ? [rank, 'id'] : [rank, 'octet_length(data)', 'id']
}

/**
 * Returns SQL that deletes the duplicates of each record. Keeps the row with the highest rank, and all unsent rows,
 * because their record may exist nowhere else.
 */
function buildDeleteDuplicatesSql(
  entry: BusinessTable,
  columns: readonly string[],
  condition: string,
): string {
  const { table, headKey } = entry
  const keyColumnsSql = columns.map((column) => `upper(trim(${column}))`).join()
  const buildDataSql = (id: string) => `(SELECT data FROM ${table} WHERE id = ${id})`
  // Keeps households with different data, so that the doctor can decide.
  const deletableCondition = headKey
    ? `(NOT isAlive OR ${buildDataSql('copies.id')} = ${buildDataSql('keptId')})`
    : 'true'
  return `
    DELETE FROM ${table} WHERE id IN (
      SELECT id FROM (
        SELECT id, ${buildUnsentCondition(entry)} AS isUnsent, ${notDeletedCondition()} AS isAlive, first_value(id) OVER (
          PARTITION BY ${keyColumnsSql}
          ORDER BY ${buildDuplicateRanking(entry).join(' DESC, ')} DESC
        ) AS keptId
        FROM ${table}
        WHERE ${condition} AND ${columns.map(buildNotEmptyCondition).join(' AND ')}
          AND (${keyColumnsSql}) IN (SELECT ${keyColumnsSql} FROM ${table} WHERE ${condition} GROUP BY ${keyColumnsSql} HAVING count(*) > 1)
      ) AS copies
      WHERE id != keptId AND NOT isUnsent AND ${deletableCondition}
    )`
}

/** Returns the number of deleted rows. In a transaction, pass its `tx`. */
export async function deleteDuplicates(entry: BusinessTable, tx?: Tx): Promise<number> {
  const { identity = [], headKey } = entry
  let deletedCount = 0
  for (const [i, columns] of (headKey ? [[headKey]] : identity).entries()) {
    // Rows with a server identifier are compared only by that.
    const sql = buildDeleteDuplicatesSql(
      entry,
      columns,
      i ? `NOT ${buildNotEmptyCondition('itemId')}` : 'true',
    )
    deletedCount += await (tx ? tx.execSql(sql) : runQueuedSqliteWriteStatement(sql))
  }
  return deletedCount
}
