/*
 * Counts a table's undeleted rows that meet an SQL condition, which needs its own parentheses
 * around a top-level `OR`.
 */
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'

export async function countRows(table: string, condition: string): Promise<number> {
  const [found] = await sqlModel<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} WHERE ${condition} AND ${notDeletedCondition()}`,
  )
  return found?.count ?? 0
}
