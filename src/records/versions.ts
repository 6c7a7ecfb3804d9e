/** Compares versions of a record. Pages, rows and servers write the same value differently, which isn't a change. */
import { isBlank, isRecord } from '@/common/values'
import type { StoredRecord } from './stored-record'

const ID_NUMBER_PATTERN = /^\d{17}[\dx]$/i
const MIDNIGHT_PATTERN = /[ T]00:00(:00(\.0+)?)?$/
/** "05" is a code, not the number 5. */
const NUMBER_PATTERN = /^-?(0|[1-9]\d*)(\.\d+)?$/

const isEmptyValue = (value: unknown) => isBlank(value) || (Array.isArray(value) && !value.length)

/** Excludes large numbers: JavaScript rounds them, so different identifiers would seem equal. */
const isExactNumber = (text: string) =>
  NUMBER_PATTERN.test(text) && Math.abs(Number(text)) <= Number.MAX_SAFE_INTEGER

function areTextsEquivalent(first: string, second: string): boolean {
  if (first === second) return true
  if (isExactNumber(first) && isExactNumber(second)) return Number(first) === Number(second)
  if (ID_NUMBER_PATTERN.test(first)) return first.toUpperCase() === second.toUpperCase()
  return (
    /^\d{4}-\d\d-\d\d/.test(first) &&
    first.replace(MIDNIGHT_PATTERN, '') === second.replace(MIDNIGHT_PATTERN, '')
  )
}

/** Whether two values mean the same: 5 and "5", a day and its midnight, "x" and "X" in an ID number, or null and "". */
export function isSameValue(first: unknown, second: unknown): boolean {
  if (first === second || (isEmptyValue(first) && isEmptyValue(second))) return true
  if (Array.isArray(first) && Array.isArray(second))
    return first.length === second.length && first.every((item, i) => isSameValue(item, second[i]))
  if (isRecord(first) && isRecord(second))
    return Object.keys({ ...first, ...second }).every((key) => isSameValue(first[key], second[key]))
  if (typeof first === 'object' || typeof second === 'object') return false
  return areTextsEquivalent(String(first), String(second))
}

/** Returns the values of the later version that differ from the earlier one. */
export const getChanges = (before: StoredRecord, after: StoredRecord): StoredRecord =>
  Object.fromEntries(Object.entries(after).filter(([key, value]) => !isSameValue(before[key], value)))
