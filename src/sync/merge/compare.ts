/** Tells whether a downloaded record differs from the stored one. */
import { isBlank } from '@/common/values'

type Members = Record<string, unknown>

const isObject = (value: unknown): value is Members => typeof value === 'object' && value !== null

export function deepEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && deepEqual(one[key], other[key]))
  )
}

/** Beyond a certain size different identifiers are the same number, so those count as texts only. */
function toNumber(value: unknown): number {
  const number = Number(String(value).trim() || Number.NaN)
  return Math.abs(number) <= Number.MAX_SAFE_INTEGER ? number : Number.NaN
}

/** Whether two columns hold the same: 5 is "5", and nothing is the empty text. */
export function sameVal(one: unknown, other: unknown): boolean {
  if (isBlank(one) || isBlank(other)) return isBlank(one) && isBlank(other)
  return String(one) === String(other) || toNumber(one) === toNumber(other)
}
