/** Removes copies of one record, as earlier downloads left them behind. */
import type { BusinessTable } from '../business-tables'
import type { Tx } from '../operations'
import { notDeletedCondition } from '../soft-delete'
import { runInTransaction } from '../write-queue'

interface Copy {
  id: number
  keptId: number
  isAlive: number
}

/**
 * Of the rows that agree in their key one is kept: the latest with changes that the server hasn't seen, else the
 * latest that the server knows, else the latest that isn't deleted. The others are copies if they were uploaded;
 * a row that wasn't may be all there is of a record.
 */
function findCopiesSql({ table, status, itemId, duplicateKey = [], headKey }: BusinessTable): string {
  const columns = headKey ? [`upper(trim(${headKey}))`] : duplicateKey
  const key = columns.join()
  const isAlive = notDeletedCondition()
  const order = [
    `${isAlive} AND ${status} IS NOT '已上传'`,
    itemId && `${isAlive} AND ifnull(itemId, '') != ''`,
    isAlive,
    'id',
  ]
  return `
    SELECT id, keptId, isAlive FROM (
      SELECT id, ${status} AS status, ${isAlive} AS isAlive, first_value(id) OVER (
        PARTITION BY ${key}
        ORDER BY ${order.filter(Boolean).join(' DESC, ')} DESC
      ) AS keptId
      FROM ${table}
      WHERE ${columns[0]} != '' AND ${columns.map((column) => `${column} IS NOT NULL`).join(' AND ')}
        AND (${key}) IN (SELECT ${key} FROM ${table} GROUP BY ${key} HAVING count(*) > 1)
    )
    WHERE id != keptId AND status = '已上传'`
}

async function isSameHousehold(tx: Tx, table: string, { id, keptId }: Copy): Promise<boolean> {
  const [found] = await tx.sqlModel<{ versions: number }>(
    `SELECT count(DISTINCT data) AS versions FROM ${table} WHERE id IN (?, ?)`,
    [id, keptId],
  )
  return found?.versions === 1
}

/**
 * Answers how many rows went. Households that differ stay, for the doctor to decide. Inside a transaction it works
 * with the operations of that transaction.
 */
export async function removeDuplicates(entry: BusinessTable, tx?: Tx): Promise<number> {
  if (!tx) return runInTransaction((own) => removeDuplicates(entry, own))
  const spare: Copy[] = []
  for (const copy of await tx.sqlModel<Copy>(findCopiesSql(entry))) {
    if (!entry.headKey || !copy.isAlive || (await isSameHousehold(tx, entry.table, copy))) spare.push(copy)
  }
  if (!spare.length) return 0
  return tx.runMany(
    `DELETE FROM ${entry.table} WHERE id = ?`,
    spare.map(({ id }) => [id]),
  )
}
