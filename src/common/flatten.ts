/** Between a record with parts in parts and one with a key for each value, as forms take it: "comCheck.height". */
import { isRecord } from './values'

/** The keys of the flat record. Lists are values. */
export type FlatKey<Parts> = {
  [Key in keyof Parts & string]: NonNullable<Parts[Key]> extends readonly unknown[] | string | number
    ? Key
    : `${Key}.${FlatKey<Parts[Key]>}`
}[keyof Parts & string]

export const flatten = (parts: Record<string, unknown>, prefix = ''): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(parts).flatMap(([key, value]) =>
      isRecord(value) ? Object.entries(flatten(value, `${prefix}${key}.`)) : [[`${prefix}${key}`, value]],
    ),
  )

export function unflatten(flat: Record<string, unknown>): Record<string, unknown> {
  const parts: Record<string, unknown> = {}
  for (const [path, value] of Object.entries(flat)) {
    const keys = path.split('.')
    let part = parts
    for (const key of keys.slice(0, -1)) {
      part[key] ??= {}
      part = part[key] as Record<string, unknown>
    }
    part[keys.at(-1)!] = value
  }
  return parts
}
