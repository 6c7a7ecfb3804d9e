/**
 * Compares versions of one record: as it was read, as a page or a server has it now, as the row holds it by then. Each
 * writer spells some values in its own way, and a spelling is no change.
 */
import { isBlank, isRecord } from '@/common/values'
import type { StoredRecord } from './stored'

const ID_NUMBER = /^\d{17}[\dx]$/i
const MIDNIGHT = /[ T]00:00(:00(\.0+)?)?$/
/** "05" is a code and not 5. */
const NUMBER = /^-?(0|[1-9]\d*)(\.\d+)?$/

const saysNothing = (value: unknown) => isBlank(value) || (Array.isArray(value) && !value.length)

/** Beyond a certain size different identifiers would be the same number. */
const isNumber = (text: string) => NUMBER.test(text) && Math.abs(Number(text)) <= Number.MAX_SAFE_INTEGER

function isSameText(one: string, other: string): boolean {
  if (one === other) return true
  if (isNumber(one) && isNumber(other)) return Number(one) === Number(other)
  if (ID_NUMBER.test(one)) return one.toUpperCase() === other.toUpperCase()
  return /^\d{4}-\d\d-\d\d/.test(one) && one.replace(MIDNIGHT, '') === other.replace(MIDNIGHT, '')
}

/** Whether two values say the same: 5 and "5", a day and its midnight, "x" and "X" in an ID number, nothing and "". */
export function isSameValue(one: unknown, other: unknown): boolean {
  if (one === other || (saysNothing(one) && saysNothing(other))) return true
  if (Array.isArray(one) && Array.isArray(other))
    return one.length === other.length && one.every((item, i) => isSameValue(item, other[i]))
  if (isRecord(one) && isRecord(other))
    return Object.keys({ ...one, ...other }).every((key) => isSameValue(one[key], other[key]))
  if (typeof one === 'object' || typeof other === 'object') return false
  return isSameText(String(one), String(other))
}

/** What the later version says otherwise than the earlier one. */
export const getChanges = (before: StoredRecord, after: StoredRecord): StoredRecord =>
  Object.fromEntries(Object.entries(after).filter(([key, value]) => !isSameValue(before[key], value)))
