import { isBlank } from '@/common/values'
import { getDefaultValue, isSettingOn, parseOptionConfig } from '@/config/settings'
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

/** The codes of a choice: a list, or a text joined by commas. */
export function toCodes(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String)
  return isBlank(value) ? [] : String(value).split(',')
}

export function getSettingByPath(settings: SetOptions, path: string): unknown {
  const given = path.split('.').reduce<unknown>((value, key) => parseOptionConfig(value)[key], settings)
  return given ?? getDefaultValue(path)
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

/** The keys of the answers on which it depends. */
export function getConditionKeys(condition: FormCondition): string[] {
  if ('not' in condition) return getConditionKeys(condition.not)
  if ('all' in condition) return condition.all.flatMap(getConditionKeys)
  if ('any' in condition) return condition.any.flatMap(getConditionKeys)
  return 'key' in condition ? [condition.key] : []
}

/** Without these answers a field can't be written. Ticks and remarks have rules of their own. */
export const getAnswerConditions = (field: Field): FormCondition[] =>
  [field.show, field.kind === 'event' && field.tick ? undefined : field.enable].filter(
    (condition) => condition !== undefined,
  )

/**
 * The record without what was taken back. A field that an answer hides or locks keeps its text in the form, so that a slip
 * costs nothing; what is stored has none. Where nothing was touched since `before`, a text that no answer asks for stays.
 */
export function omitInapplicableValues(form: Form, before: FormRecord, record = form.record): FormRecord {
  const said = { ...record }
  for (const field of form.definition.cards.flatMap(({ fields }) => fields)) {
    const answers = getAnswerConditions(field)
      .filter((condition) => !form.holds(condition, said))
      .flatMap(getConditionKeys)
    const keys = keysOf(field)
    const isTouched = [...answers, ...keys].some((key) => !isSameValue(before[key], said[key]))
    // What a setting hides has nothing to do with an answer.
    if (!answers.length || !isTouched) continue
    for (const key of keys) if (!isBlank(said[key])) said[key] = ''
  }
  return said
}
