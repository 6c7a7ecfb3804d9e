import type { FormRecord } from './types'

/** Gives the value under its new key; undefined leaves the key out. */
export type ValueConverter = (value: unknown, source: FormRecord) => unknown

/** A key that both records have, or the old key and the new one. */
export type KeyMapping = string | readonly [from: string, to: string, convert?: ValueConverter]

export interface MapOptions {
  /** Decides which values are not handed on. */
  isEmpty: (value: unknown) => boolean
}

/** Takes what a record holds over into one that has other keys. A later row wins over an earlier one. */
export function mapRecord(
  source: FormRecord,
  rows: readonly KeyMapping[],
  { isEmpty }: MapOptions,
): FormRecord {
  const result: FormRecord = {}
  for (const row of rows) {
    const [from, to, convert] = typeof row === 'string' ? [row, row] : row
    if (isEmpty(source[from])) continue
    const value = convert ? convert(source[from], source) : source[from]
    if (value !== undefined) result[to] = value
  }
  return result
}
