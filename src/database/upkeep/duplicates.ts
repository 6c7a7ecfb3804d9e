/** Removes copies of one record, as earlier downloads left them behind. */
import { type BusinessTable, isGiven } from '../business-tables'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { runQueuedSqliteWriteStatement } from '../write-queue'

/**
 * Of the rows that agree in their key one is kept: the latest with changes that the server hasn't seen, else the
 * latest that the server knows, else the latest that isn't deleted. The others are copies if they were uploaded;
 * a row that wasn't may be all there is of a record.
 */
function removeCopiesSql({ table, status, itemId, duplicateKey = [], headKey }: BusinessTable): string {
  const columns = headKey ? [headKey] : duplicateKey
  const key = columns.map((column) => `upper(trim(${column}))`).join()
  const isAlive = notDeletedCondition()
  const order = [
    `${isAlive} AND ${status} IS NOT '已上传'`,
    itemId && `${isAlive} AND ${isGiven('itemId')}`,
    isAlive,
    'id',
  ]
  const dataOf = (id: string) => `(SELECT data FROM ${table} WHERE id = ${id})`
  // Households that differ stay, for the doctor to decide.
  const isSpare = headKey ? `(NOT isAlive OR ${dataOf('copies.id')} = ${dataOf('keptId')})` : 'true'
  return `
    DELETE FROM ${table} WHERE id IN (
      SELECT id FROM (
        SELECT id, ${status} AS status, ${isAlive} AS isAlive, first_value(id) OVER (
          PARTITION BY ${key}
          ORDER BY ${order.filter(Boolean).join(' DESC, ')} DESC
        ) AS keptId
        FROM ${table}
        WHERE ${columns.map(isGiven).join(' AND ')}
          AND (${key}) IN (SELECT ${key} FROM ${table} GROUP BY ${key} HAVING count(*) > 1)
      ) AS copies
      WHERE id != keptId AND status = '已上传' AND ${isSpare}
    )`
}

/** Answers how many rows went. Inside a transaction it works with the operations of that transaction. */
export const removeDuplicates = (entry: BusinessTable, tx?: Tx): Promise<number> =>
  tx ? tx.execSql(removeCopiesSql(entry)) : runQueuedSqliteWriteStatement(removeCopiesSql(entry))
