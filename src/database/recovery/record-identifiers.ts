/** Identifies a journaled record: by its row ID, or else by the columns that `businessTables` names for this. */
import dayjs from 'dayjs'
import { isBlank } from '@/common/values'
import { IN_LIST_SQL } from '../batches'
import { type BusinessTable, findBusinessTable, getCaseVariants } from '../business-tables'
import type { DataRecord } from '../journal/snapshot'

/** Outside of the business tables, records are identified only by `itemId`. */
const findTableOrDefault = (table: string): Partial<BusinessTable> =>
  findBusinessTable(table) ?? { duplicateKey: ['itemId'] }

/** Returns the column with the ID number of the resident, or of the household's head. */
export const getIdNumberColumn = (table: string): string => findTableOrDefault(table).headKey ?? 'certNumId'

export const getNameColumn = (table: string): string =>
  findTableOrDefault(table).headKey ? 'headResidentName' : 'residentName'

/** Returns the columns without which a row belongs to no resident, or appears in no list. */
export function getRequiredColumns(table: string): string[] {
  const { linkKey } = findTableOrDefault(table)
  return ['residentName', 'headResidentName', linkKey?.columns ?? [], linkKey?.day ?? []].flat()
}

interface RecordIdentifier {
  condition: string
  values: unknown[]
}

/** Returns an empty list if the record lacks one of the values. */
function buildIdentifiers(
  record: DataRecord,
  columns: readonly string[] = [],
  dayColumn?: string,
): RecordIdentifier[] {
  const time = Number(dayColumn && record[dayColumn])
  const hasAllValues =
    columns.length > 0 && columns.every((column) => !isBlank(record[column])) && (!dayColumn || time > 0)
  if (!hasAllValues) return []
  const conditions = columns.map((column) => `${column} ${IN_LIST_SQL}`)
  const values: unknown[] = columns.map((column) => getCaseVariants(record[column]))
  if (dayColumn) {
    const date = dayjs(time)
    conditions.push(`${dayColumn} BETWEEN ? AND ?`)
    values.push(date.startOf('day').valueOf(), date.endOf('day').valueOf())
  }
  return [{ condition: conditions.join(' AND '), values }]
}

/** Returns SQL conditions that find the record, the most reliable first. */
export function getRecordIdentifiers(table: string, record: DataRecord) {
  const { duplicateKey, linkKey } = findTableOrDefault(table)
  return {
    rowIds: ['appId', 'id'].flatMap((column) => buildIdentifiers(record, [column])),
    others: [
      ...buildIdentifiers(record, duplicateKey),
      ...buildIdentifiers(record, linkKey?.columns, linkKey?.day),
    ],
  }
}
