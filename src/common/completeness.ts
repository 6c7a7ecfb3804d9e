import { isEmptyFor } from './emptiness'

/** Returns the percentage of filled fields. A field "a:b" is a group: it counts once, and is filled if "a" or "b" is. */
export function getCompeleteData(
  record: Record<string, unknown>,
  fields: readonly string[],
  excludedFields: readonly string[] = [],
): string {
  const countedFields = fields.filter((field) => !excludedFields.includes(field))
  if (!countedFields.length) return '0'
  const filledFields = countedFields.filter(
    (field) => !field.split(':').every((name) => isEmptyFor.completeness(record[name])),
  )
  return String(Math.round((filledFields.length * 100) / countedFields.length))
}
