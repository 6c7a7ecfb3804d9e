import { notDeletedCondition } from '@/database/soft-delete'
import type { CountedRecords } from '../types'

/**
 * Which rows a filter counts, in one grid or in all. Adds what it asks for to the values of the statement, which refers
 * to them by their position.
 */
export function buildCountedCondition(
  { type }: CountedRecords,
  divisionId: string,
  values: unknown[],
): string {
  const conditions = []
  if (divisionId) conditions.push(`divisionId = ?${values.push(divisionId)}`)
  // The plus leads SQLite to the index that is sorted by residents, so that it needn't sort them to count them.
  if (type !== undefined) conditions.push(`+type = ?${values.push(type)}`)
  return [...conditions, notDeletedCondition()].join(' AND ')
}
