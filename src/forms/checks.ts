/** Validation rules, which a form has to meet before it can be saved. */
import { parseDay } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import type { OptionItem } from '@/dictionary'
import type { Form } from './types'

export interface ValidationRule {
  message: string
  fails: (value: unknown) => boolean
  /** Rejects an empty value. All other rules accept it. */
  required?: true
}

/** Rules by key. `false` stands for a rule that doesn't apply at the moment. */
export type ValidationRules = Record<string, ValidationRule | readonly ValidationRule[] | false>

export const required = (message: string): ValidationRule => ({
  message,
  fails: isEmptyFor.required,
  required: true,
})

/** Also rejects a text that isn't a date. */
export const requiredDay = (message: string): ValidationRule => ({
  message,
  fails: (value) => !parseDay(value),
  required: true,
})

export const numberWithin = (minimum: number, maximum: number, message: string): ValidationRule => ({
  message,
  fails: (value) => !(Number(value) >= minimum && Number(value) <= maximum),
})

/** Accepts any value if the server sent an empty list, because the doctor couldn't select anything. */
export const oneOf = (options: readonly OptionItem[], message: string): ValidationRule => ({
  message,
  fails: (value) => options.length > 0 && !options.some((option) => option.value === String(value)),
})

export interface ValidationFailure {
  key: string
  message: string
}

const getRulesFor = (rules: ValidationRules, key: string): readonly ValidationRule[] =>
  [rules[key] || []].flat()

/** Returns the keys of the visible fields. With `keys`, only those of them. */
const getKeysToCheck = (form: Form, keys?: readonly string[]) =>
  form.shownKeys().filter((key) => !keys || keys.includes(key))

/**
 * Validates the whole form or only `keys`, and shows the errors at their fields. Returns the failures in the order of
 * the form, at most one for each key.
 */
export function validateForm(
  form: Form,
  rules: ValidationRules,
  keys?: readonly string[],
): ValidationFailure[] {
  const failures = getKeysToCheck(form, keys).flatMap((key) => {
    const value = form.record[key]
    const isEmpty = isEmptyFor.required(value)
    const failedRule = getRulesFor(rules, key).find(
      (rule) => (rule.required || !isEmpty) && rule.fails(value),
    )
    return failedRule ? [{ key, message: failedRule.message }] : []
  })
  for (const key of Object.keys(form.errors)) delete form.errors[key]
  for (const { key, message } of failures) form.errors[key] = message
  return failures
}

/** Returns each message once, even if several fields have it. */
export const getFailureMessages = (failures: readonly ValidationFailure[]): string[] => [
  ...new Set(failures.map(({ message }) => message)),
]

/** Returns the keys of required values that are empty, in the order of the form. */
export const getMissingFields = (form: Form, rules: ValidationRules, keys?: readonly string[]): string[] =>
  getKeysToCheck(form, keys).filter(
    (key) => getRulesFor(rules, key).some((rule) => rule.required) && isEmptyFor.locator(form.record[key]),
  )
