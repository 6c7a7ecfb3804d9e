import { isBlank } from '@/common/values'
import { getDefaultSettingValue, isSettingOn, parseOptionConfig } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import type { OptionItem } from '@/dictionary'
import { isSameValue } from '@/records/versions'
import {
  type Field,
  type Form,
  type FormCondition,
  type FormRecord,
  keysOf,
  type OptionSource,
} from './types'

export interface ConditionContext {
  record: FormRecord
  settings: SetOptions
  state: Record<string, unknown>
  options: (source: OptionSource) => readonly OptionItem[]
}

/** Returns the selected codes, which are stored as a list or as a text joined by commas. */
export function toCodes(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String)
  return isBlank(value) ? [] : String(value).split(',')
}

export function getSettingByPath(settings: SetOptions, path: string): unknown {
  const storedValue = path.split('.').reduce<unknown>((value, key) => parseOptionConfig(value)[key], settings)
  return storedValue ?? getDefaultSettingValue(path)
}

export function isConditionMet(condition: FormCondition | undefined, context: ConditionContext): boolean {
  if (!condition) return true
  if ('not' in condition) return !isConditionMet(condition.not, context)
  if ('all' in condition) return condition.all.every((part) => isConditionMet(part, context))
  if ('any' in condition) return condition.any.some((part) => isConditionMet(part, context))
  if ('setting' in condition) return isSettingOn(getSettingByPath(context.settings, condition.setting))
  if ('tells' in condition) return condition.tells(context.record, context.settings)
  if ('state' in condition) return isSettingOn(context.state[condition.state])
  const value = context.record[condition.key]
  if ('chosen' in condition) {
    const option = context.options(condition.of).find(({ text }) => text === condition.chosen)
    return option !== undefined && toCodes(value).includes(option.value)
  }
  if ('has' in condition) return toCodes(value).includes(condition.has)
  return [condition.is].flat().includes(String(value ?? ''))
}

/** Returns the keys of the values on which the condition depends. */
export function getConditionKeys(condition: FormCondition): string[] {
  if ('not' in condition) return getConditionKeys(condition.not)
  if ('all' in condition) return condition.all.flatMap(getConditionKeys)
  if ('any' in condition) return condition.any.flatMap(getConditionKeys)
  return 'key' in condition ? [condition.key] : []
}

/**
 * Returns the conditions under which the doctor can fill in the field. For events with a checkbox, `enable` is ignored,
 * because field handlers clear them instead.
 */
export const getFieldConditions = (field: Field): FormCondition[] =>
  [field.show, field.kind === 'event' && field.tick ? undefined : field.enable].filter(
    (condition) => condition !== undefined,
  )

/**
 * Returns a copy of the record for saving, without the values of fields that another answer hides or disables. The form
 * keeps these values, so that correcting the answer shows them again. A stored value stays if neither the field nor the
 * answer has changed since `baseline`.
 */
export function omitInapplicableValues(form: Form, baseline: FormRecord, record = form.record): FormRecord {
  const applicableValues = { ...record }
  for (const field of form.definition.cards.flatMap(({ fields }) => fields)) {
    const unmetConditionKeys = getFieldConditions(field)
      .filter((condition) => !form.holds(condition, applicableValues))
      .flatMap(getConditionKeys)
    const keys = keysOf(field)
    const hasChanged = [...unmetConditionKeys, ...keys].some(
      (key) => !isSameValue(baseline[key], applicableValues[key]),
    )
    // `unmetConditionKeys` is empty if only a setting hides the field. Then the value stays.
    if (!unmetConditionKeys.length || !hasChanged) continue
    for (const key of keys) if (!isBlank(applicableValues[key])) applicableValues[key] = ''
  }
  return applicableValues
}
