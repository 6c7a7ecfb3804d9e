/*
 * Offers two kinds of equality: one for nested values, where 5 and "5" differ, and a looser one
 * for columns, which tries text first and then numbers.
 */
import { isBlank } from '@/common/values'

type ObjectOrArray = Record<string, unknown>

const isObject = (value: unknown): value is ObjectOrArray => typeof value === 'object' && value !== null

export function deepEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false
  const keys = Object.keys(one)
  // With equally many keys, finding each key of one in the other is enough, in whatever order.
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && deepEqual(one[key], other[key]))
  )
}

/** Returns NaN beyond 2^53, where different identifiers would become equal numbers. */
function toSafeNumber(value: unknown): number {
  // Number('') would be 0, so blank text becomes NaN, which equals nothing.
  const number = Number(String(value).trim() || Number.NaN)
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : Number.NaN
}

/** Compares the values of two columns: 5 equals "5", and null equals "". */
export function sameVal(one: unknown, other: unknown): boolean {
  if (isBlank(one) || isBlank(other)) return isBlank(one) && isBlank(other)
  return String(one) === String(other) || toSafeNumber(one) === toSafeNumber(other)
}
