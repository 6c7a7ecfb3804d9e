/** How a journaled record is recognised: by its id on this device, else by what the registry says of its table. */
import dayjs from 'dayjs'
import { isBlank } from '@/common/values'
import { IN_LIST } from '../batches'
import { type BusinessTable, findBusinessTable, getCaseVariants } from '../business-tables'
import type { DataRecord } from '../journal/snapshot'

/** Tables outside the registry go by the identifier alone. */
const entryOf = (table: string): Partial<BusinessTable> =>
  findBusinessTable(table) ?? { duplicateKey: ['itemId'] }

/** Holds the ID number of the resident, or of the household's head. */
export const ownerColumnOf = (table: string): string => entryOf(table).headKey ?? 'certNumId'

export const nameColumnOf = (table: string): string =>
  entryOf(table).headKey ? 'headResidentName' : 'residentName'

/** A row without these would be nobody's, and no list would show it. */
export function getRequiredColumns(table: string): string[] {
  const { linkKey } = entryOf(table)
  return ['residentName', 'headResidentName', linkKey?.columns ?? [], linkKey?.day ?? []].flat()
}

interface Mark {
  condition: string
  values: unknown[]
}

/** None when the record lacks one of the values. */
function markOf(record: DataRecord, columns: readonly string[] = [], day?: string): Mark[] {
  const time = Number(day && record[day])
  const isBorne =
    columns.length > 0 && columns.every((column) => !isBlank(record[column])) && (!day || time > 0)
  if (!isBorne) return []
  const conditions = columns.map((column) => `${column} ${IN_LIST}`)
  const values: unknown[] = columns.map((column) => getCaseVariants(record[column]))
  if (day) {
    const date = dayjs(time)
    conditions.push(`${day} BETWEEN ? AND ?`)
    values.push(date.startOf('day').valueOf(), date.endOf('day').valueOf())
  }
  return [{ condition: conditions.join(' AND '), values }]
}

/** What the record can be found by, the surest first. */
export function getRecordIdentifiers(table: string, record: DataRecord) {
  const { duplicateKey, linkKey } = entryOf(table)
  return {
    rowIds: ['appId', 'id'].flatMap((column) => markOf(record, [column])),
    others: [...markOf(record, duplicateKey), ...markOf(record, linkKey?.columns, linkKey?.day)],
  }
}
