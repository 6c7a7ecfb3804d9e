import { notDeletedCondition } from '@/database/soft-delete'
import type { CountedRecords } from '../types'

/**
 * The rows that a filter counts, in one grid or in all: "followUp WHERE …". Adds what it asks for to the values of the
 * statement, which refers to them by their position.
 */
export function countedRows(
  { tableName, type }: CountedRecords,
  divisionId: string,
  values: unknown[],
): string {
  const conditions = [notDeletedCondition()]
  if (type !== undefined) conditions.push(`type = ?${values.push(type)}`)
  if (divisionId) conditions.push(`divisionId = ?${values.push(divisionId)}`)
  return `${tableName} WHERE ${conditions.join(' AND ')}`
}
