/** Converts nested records to flat ones with keys such as "comCheck.height", which forms use, and back. */
import { isRecord } from './values'

/** The keys of the flat record. Lists aren't flattened. */
export type FlatKey<Nested> = {
  [Key in keyof Nested & string]: NonNullable<Nested[Key]> extends readonly unknown[] | string | number
    ? Key
    : `${Key}.${FlatKey<Nested[Key]>}`
}[keyof Nested & string]

export const flatten = (nested: Record<string, unknown>, prefix = ''): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(nested).flatMap(([key, value]) =>
      isRecord(value) ? Object.entries(flatten(value, `${prefix}${key}.`)) : [[`${prefix}${key}`, value]],
    ),
  )

export function unflatten(flat: Record<string, unknown>): Record<string, unknown> {
  const nested: Record<string, unknown> = {}
  for (const [path, value] of Object.entries(flat)) {
    const keys = path.split('.')
    let parent = nested
    for (const key of keys.slice(0, -1)) {
      parent[key] ??= {}
      parent = parent[key] as Record<string, unknown>
    }
    parent[keys.at(-1)!] = value
  }
  return nested
}
