/** What a form demands of its fields before it is saved. */
import { parseDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import type { OptionItem } from '@/dictionary'
import type { Form } from './types'

export interface ValidationRule {
  message: string
  fails: (value: unknown) => boolean
  /** Asks for a value. All other checks let an empty field pass. */
  required?: true
}

/** Keys and what is asked of them. A condition that doesn't hold leaves `false` in the place of a check. */
export type ValidationRules = Record<string, ValidationRule | readonly ValidationRule[] | false>

export const required = (message: string): ValidationRule => ({
  message,
  fails: isEmptyFor.required,
  required: true,
})

/** What can't be read as a day is none. */
export const requiredDay = (message: string): ValidationRule => ({
  message,
  fails: (value) => !parseDay(value),
  required: true,
})

export const numberWithin = (minimum: number, maximum: number, message: string): ValidationRule => ({
  message,
  fails: (value) => !(Number(value) >= minimum && Number(value) <= maximum),
})

/** A list that the server left empty forbids nothing: the doctor couldn't choose anything else. */
export const oneOf = (options: readonly OptionItem[], message: string): ValidationRule => ({
  message,
  fails: (value) => options.length > 0 && !options.some((option) => option.value === String(value)),
})

export interface ValidationFailure {
  key: string
  message: string
}

const checksOf = (rules: ValidationRules, key: string): readonly ValidationRule[] => [rules[key] || []].flat()

/** Nothing is asked of a field that the doctor can't see. */
const keysToCheck = (form: Form, keys?: readonly string[]) =>
  form.shownKeys().filter((key) => !keys || keys.includes(key))

/**
 * Checks the whole form or some of its keys, and shows at each field what is wrong with it. Answers the failures in
 * the order of the form, one for a field.
 */
export function validateForm(
  form: Form,
  rules: ValidationRules,
  keys?: readonly string[],
): ValidationFailure[] {
  const failures = keysToCheck(form, keys).flatMap((key) => {
    const value = form.record[key]
    const isEmpty = isEmptyFor.required(value)
    const failed = checksOf(rules, key).find((check) => (check.required || !isEmpty) && check.fails(value))
    return failed ? [{ key, message: failed.message }] : []
  })
  for (const key of Object.keys(form.errors)) delete form.errors[key]
  for (const { key, message } of failures) form.errors[key] = message
  return failures
}

/** What to tell the doctor: two fields that lack the same say so once. */
export const getFailureMessages = (failures: readonly ValidationFailure[]): string[] => [
  ...new Set(failures.map(({ message }) => message)),
]

/** The keys that ask for a value and have none, in the order of the form. */
export const getMissingFields = (form: Form, rules: ValidationRules, keys?: readonly string[]): string[] =>
  keysToCheck(form, keys).filter(
    (key) => checksOf(rules, key).some((check) => check.required) && isEmptyFor.locator(form.record[key]),
  )
