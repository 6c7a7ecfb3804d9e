import { isEmptyFor } from './emptiness'

/**
 * How much of a record is filled in, in whole percent. A field "a:b" is a group that counts once and is filled
 * when one of its members is.
 */
export function getCompeleteData(
  record: Record<string, unknown>,
  fields: readonly string[],
  excluded: readonly string[] = [],
): string {
  const counted = fields.filter((field) => !excluded.includes(field))
  if (!counted.length) return '0'
  const filled = counted.filter(
    (field) => !field.split(':').every((name) => isEmptyFor.completeness(record[name])),
  )
  return String(Math.round((filled.length * 100) / counted.length))
}
