/** Removes copies of one record, as earlier downloads left them behind. */
import { type BusinessTable, buildNotEmptyCondition } from '../business-tables'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { buildUnsentCondition } from '../unsent'
import { runQueuedSqliteWriteStatement } from '../write-queue'

/**
 * Which of several rows with one record counts, as terms to sort by: the row with changes that the server hasn't
 * seen, else one that the server knows, else one that isn't deleted. Of those the longest, because the pictures in it
 * may be nowhere else, and at last the latest. Households have no pictures.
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

/** The others are copies if they were uploaded; a row that wasn't may be all there is of a record. */
function removeCopiesSql(entry: BusinessTable, columns: readonly string[], among: string): string {
  const { table, headKey } = entry
  const key = columns.map((column) => `upper(trim(${column}))`).join()
  const dataOf = (id: string) => `(SELECT data FROM ${table} WHERE id = ${id})`
  // Households that differ stay, for the doctor to decide.
  const isSpare = headKey ? `(NOT isAlive OR ${dataOf('copies.id')} = ${dataOf('keptId')})` : 'true'
  return `
    DELETE FROM ${table} WHERE id IN (
      SELECT id FROM (
        SELECT id, ${buildUnsentCondition(entry)} AS isUnsent, ${notDeletedCondition()} AS isAlive, first_value(id) OVER (
          PARTITION BY ${key}
          ORDER BY ${buildDuplicateRanking(entry).join(' DESC, ')} DESC
        ) AS keptId
        FROM ${table}
        WHERE ${among} AND ${columns.map(buildNotEmptyCondition).join(' AND ')}
          AND (${key}) IN (SELECT ${key} FROM ${table} WHERE ${among} GROUP BY ${key} HAVING count(*) > 1)
      ) AS copies
      WHERE id != keptId AND NOT isUnsent AND ${isSpare}
    )`
}

/** Answers how many rows went. Inside a transaction it works with the operations of that transaction. */
export async function deleteDuplicates(entry: BusinessTable, tx?: Tx): Promise<number> {
  const { identity = [], headKey } = entry
  let removed = 0
  for (const [i, columns] of (headKey ? [[headKey]] : identity).entries()) {
    // What the server has named is known by that alone.
    const sql = removeCopiesSql(entry, columns, i ? `NOT ${buildNotEmptyCondition('itemId')}` : 'true')
    removed += await (tx ? tx.execSql(sql) : runQueuedSqliteWriteStatement(sql))
  }
  return removed
}
