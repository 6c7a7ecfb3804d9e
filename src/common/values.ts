/** What a value from a server, a form or the storage turns out to be. */

/** Nothing was given. */
export const isBlank = (value: unknown): boolean => value === undefined || value === null || value === ''

/** The value as text, empty where there is none. */
export const toText = (value: unknown): string => String(value ?? '')

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Some servers send a record without any value where there is none. */
export const hasAnyValue = (record: unknown): record is Record<string, unknown> =>
  isRecord(record) && !Object.values(record).every(isBlank)

/** The first of each key. */
export function uniqueBy<Item>(items: readonly Item[], keyOf: (item: Item) => unknown): Item[] {
  const seen = new Set<unknown>()
  return items.filter((item) => {
    const isNew = !seen.has(keyOf(item))
    seen.add(keyOf(item))
    return isNew
  })
}

/** The records of a list, which may have gaps; none when there is no list. */
export const toRecords = <T = Record<string, unknown>>(list: unknown): T[] =>
  Array.isArray(list) ? (list.filter(isRecord) as T[]) : []
