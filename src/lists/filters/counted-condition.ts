import { notDeletedCondition } from '@/database/soft-delete'
import type { CountedRecords } from '../types'

/**
 * Returns the SQL condition for the rows that a filter counts, in one grid or in all. Appends its values to `sqlValues`,
 * because the SQL refers to them by position.
 */
export function buildCountedRowsCondition(
  { type }: CountedRecords,
  divisionId: string,
  sqlValues: unknown[],
): string {
  const conditions = []
  if (divisionId) conditions.push(`divisionId = ?${sqlValues.push(divisionId)}`)
  // The plus keeps SQLite from using the index on `type`. The index on the ID numbers returns the rows already grouped
  // by resident.
  if (type !== undefined) conditions.push(`+type = ?${sqlValues.push(type)}`)
  return [...conditions, notDeletedCondition()].join(' AND ')
}
