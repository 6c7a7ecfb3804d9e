import { isBlank } from '@/common/values'
import { isOn, optionEntries, usualValue } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import type { OptionItem } from '@/dictionary'
import { isSame } from '@/records/versions'
import { type Condition, type Field, type Form, type FormRecord, keysOf, type OptionSource } from './types'

export interface ConditionContext {
  record: FormRecord
  settings: SetOptions
  state: Record<string, unknown>
  options: (source: OptionSource) => readonly OptionItem[]
}

/** The codes of a choice: a list, or a text joined by commas. */
export function codesOf(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(String)
  return isBlank(value) ? [] : String(value).split(',')
}

export function settingAt(settings: SetOptions, path: string): unknown {
  const given = path.split('.').reduce<unknown>((value, key) => optionEntries(value)[key], settings)
  return given ?? usualValue(path)
}

export function holds(condition: Condition | undefined, context: ConditionContext): boolean {
  if (!condition) return true
  if ('not' in condition) return !holds(condition.not, context)
  if ('all' in condition) return condition.all.every((part) => holds(part, context))
  if ('any' in condition) return condition.any.some((part) => holds(part, context))
  if ('setting' in condition) return isOn(settingAt(context.settings, condition.setting))
  if ('tells' in condition) return condition.tells(context.record, context.settings)
  if ('state' in condition) return isOn(context.state[condition.state])
  const value = context.record[condition.key]
  if ('chosen' in condition) {
    const option = context.options(condition.of).find(({ text }) => text === condition.chosen)
    return option !== undefined && codesOf(value).includes(option.value)
  }
  if ('has' in condition) return codesOf(value).includes(condition.has)
  return [condition.is].flat().includes(String(value ?? ''))
}

/** The keys of the answers on which it depends. */
export function answersIn(condition: Condition): string[] {
  if ('not' in condition) return answersIn(condition.not)
  if ('all' in condition) return condition.all.flatMap(answersIn)
  if ('any' in condition) return condition.any.flatMap(answersIn)
  return 'key' in condition ? [condition.key] : []
}

/** Without these answers a field can't be written. Ticks and remarks have rules of their own. */
export const askedFor = (field: Field): Condition[] =>
  [field.show, field.kind === 'event' && field.tick ? undefined : field.enable].filter(
    (condition) => condition !== undefined,
  )

/**
 * The record without what was taken back. A field that an answer hides or locks keeps its text in the form, so that a slip
 * costs nothing; what is stored has none. Where nothing was touched since `before`, a text that no answer asks for stays.
 */
export function asAnswered(form: Form, before: FormRecord, record = form.record): FormRecord {
  const said = { ...record }
  for (const field of form.table.cards.flatMap(({ fields }) => fields)) {
    const answers = askedFor(field)
      .filter((condition) => !form.holds(condition, said))
      .flatMap(answersIn)
    const keys = keysOf(field)
    const isTouched = [...answers, ...keys].some((key) => !isSame(before[key], said[key]))
    // What a setting hides has nothing to do with an answer.
    if (!answers.length || !isTouched) continue
    for (const key of keys) if (!isBlank(said[key])) said[key] = ''
  }
  return said
}
