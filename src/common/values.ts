export const isBlank = (value: unknown): boolean => value === undefined || value === null || value === ''

export const toText = (value: unknown): string => String(value ?? '')

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Returns false for a record with only empty values, which some servers send in place of a missing one. */
export const hasAnyValue = (record: unknown): record is Record<string, unknown> =>
  isRecord(record) && !Object.values(record).every(isBlank)

/** Keeps only the first item with each key. */
export function uniqueBy<Item>(items: readonly Item[], getKey: (item: Item) => unknown): Item[] {
  const seenKeys = new Set<unknown>()
  return items.filter((item) => {
    const isNew = !seenKeys.has(getKey(item))
    seenKeys.add(getKey(item))
    return isNew
  })
}

/** Returns the records in a list and skips its gaps. Returns an empty list for any other value. */
export const toRecords = <T = Record<string, unknown>>(list: unknown): T[] =>
  Array.isArray(list) ? (list.filter(isRecord) as T[]) : []
