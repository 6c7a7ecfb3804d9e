import { notDeletedCondition } from '@/database/soft-delete'
import type { CountedRecords } from '../types'

/**
 * Returns the condition for the rows that a filter counts, in one grid or in all. Appends its values to `values`, to
 * which the SQL refers by position.
 */
export function buildCountedCondition(
  { type }: CountedRecords,
  divisionId: string,
  values: unknown[],
): string {
  const conditions = []
  if (divisionId) conditions.push(`divisionId = ?${values.push(divisionId)}`)
  // The plus makes SQLite use the index sorted by residents, so that it needn't sort the rows to count them.
  if (type !== undefined) conditions.push(`+type = ?${values.push(type)}`)
  return [...conditions, notDeletedCondition()].join(' AND ')
}
