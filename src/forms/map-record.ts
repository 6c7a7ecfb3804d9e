import type { FormRecord } from './types'

/** Converts the value for its new key. Returns undefined to omit it. */
export type ValueConverter = (value: unknown, source: FormRecord) => unknown

/** A key that both records have, or the key in the source, the key in the target, and an optional converter. */
export type KeyMapping = string | readonly [from: string, to: string, convert?: ValueConverter]

export interface RecordMappingOptions {
  /** Values for which this returns true aren't copied. */
  isEmpty: (value: unknown) => boolean
}

/** Copies values into a record with other keys. If several mappings have the same target, the last one counts. */
export function mapRecord(
  source: FormRecord,
  mappings: readonly KeyMapping[],
  { isEmpty }: RecordMappingOptions,
): FormRecord {
  const mappedRecord: FormRecord = {}
  for (const mapping of mappings) {
    const [sourceKey, targetKey, convert] = typeof mapping === 'string' ? [mapping, mapping] : mapping
    if (isEmpty(source[sourceKey])) continue
    const value = convert ? convert(source[sourceKey], source) : source[sourceKey]
    if (value !== undefined) mappedRecord[targetKey] = value
  }
  return mappedRecord
}
