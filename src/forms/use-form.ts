import { reactive, shallowReactive } from 'vue'
import { isBlank } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { copyOptions, type OptionItem, type OptionListName } from '@/dictionary'
import { getSettingByPath, isConditionMet } from './conditions'
import {
  type Field,
  type Form,
  type FormDefinition,
  type FormRecord,
  type FormState,
  findField,
  keysOf,
  type OptionSource,
  type Origins,
  type ReadingSuggestion,
} from './types'

export interface FormParts {
  definition: FormDefinition
  record: FormRecord
  /** The settings as they are when asked. */
  settings: () => SetOptions
  state?: FormState
}

export function useForm({ definition, record: initialRecord, settings, state = {} }: FormParts): Form {
  const record = reactive<FormRecord>({ ...initialRecord })
  const pageState = reactive(state)
  const errors = reactive<Record<string, string>>({})
  const origins = reactive<Origins>({})
  const suggestions = shallowReactive<Record<string, ReadingSuggestion>>({})
  const undoEntries: Form['undoEntries'] = new Map()
  /** What stood in boxes until somebody began to type there, who hasn't left them yet. */
  const beforeTyping: FormRecord = {}
  /** What was typed last. It is known while an earlier record is looked at, too. */
  const asTyped: FormRecord = {}
  const lists = new Map<OptionListName, OptionItem[]>()
  const context = () => ({
    record,
    settings: settings(),
    state: pageState,
    options: (source: OptionSource) => form.options(source),
  })

  const hiddenBySetting = (field: Field) =>
    field.hideable &&
    definition.hiddenFields !== undefined &&
    keysOf(field).some((key) => getSettingByPath(settings(), `${definition.hiddenFields}.${key}`) === true)

  const form: Form = {
    definition,
    record,
    state: pageState,
    settings,
    errors,
    origins,
    suggestions,
    undoEntries,
    options(source) {
      if (typeof source === 'function') return source(form)
      const list = lists.get(source) ?? copyOptions(source)
      lists.set(source, list)
      return list
    },
    isCardShown: (card) => isConditionMet(card.show, context()),
    isShown: (field) => !hiddenBySetting(field) && isConditionMet(field.show, context()),
    isEnabled: (field) => pageState.locked !== true && isConditionMet(field.enable, context()),
    isMarked: (field) =>
      typeof field.marked === 'object' ? isConditionMet(field.marked, context()) : field.marked === true,
    holds: (condition, about = record) => isConditionMet(condition, { ...context(), record: about }),
    load(next, from = {}) {
      // All of them, so that the record takes over the order of the keys, by which changes are told.
      for (const key of Object.keys(record)) delete record[key]
      Object.assign(record, next)
      for (const notes of [errors, origins, beforeTyping])
        for (const key of Object.keys(notes)) delete notes[key]
      undoEntries.clear()
      Object.assign(origins, from)
    },
    fill(values, from = {}) {
      for (const [key, value] of Object.entries(values)) {
        record[key] = value
        delete errors[key]
        delete suggestions[key]
        delete asTyped[key]
        if (from[key]) origins[key] = from[key]
        else delete origins[key]
      }
    },
    enterValues(values, text) {
      const keys = Object.keys(values)
      // Nobody corrects what was measured.
      for (const [rule, { from }] of undoEntries)
        if (from.some((key) => key in values)) undoEntries.delete(rule)
      const measured = keys.filter((key) => !isBlank(values[key]))
      form.fill(values, Object.fromEntries(measured.map((key) => [key, { text }])))
      const fields = new Map(keys.map((key) => [findField(definition, key)?.field, key]))
      for (const [field, key] of fields) {
        const { input, change, blur } = field?.on ?? {}
        for (const rule of [input, change, blur]) rule?.(form, record[key])
      }
    },
    set(field, key, value, event) {
      const before = record[key]
      const isSame = before === value
      // A choice that is made again is true of today.
      if (!isSame || event === 'change') delete origins[key]
      if (isSame) return
      record[key] = value
      // What is offered while somebody types there stays until they have read it.
      if (!(key in beforeTyping)) delete suggestions[key]
      if (event === 'input') {
        asTyped[key] = value
        if (!(key in beforeTyping)) beforeTyping[key] = before
      }
      delete errors[key]
      field.on?.[event]?.(form, value, { [key]: before })
    },
    blur(field, value) {
      const typed = keysOf(field).filter((key) => key in beforeTyping)
      const before = Object.fromEntries(typed.map((key) => [key, beforeTyping[key]]))
      for (const key of typed) delete beforeTyping[key]
      field.on?.blur?.(form, value, typed.length ? before : undefined)
    },
    // A button's "不适用" is no number, and waits for whatever is measured.
    isTyped: (key) => /\d/.test(String(asTyped[key] ?? '')) && asTyped[key] === record[key],
    warn(key, warning) {
      if (warning) errors[key] = warning
      else delete errors[key]
    },
    shownKeys: () =>
      definition.cards
        .filter(form.isCardShown)
        .flatMap((card) => card.fields.filter(form.isShown))
        .flatMap(keysOf),
    droppedKeys() {
      const hidden = definition.hiddenFields
        ? getSettingByPath(settings(), definition.hiddenFields)
        : undefined
      return Object.entries(hidden ?? {}).flatMap(([key, flag]) => (isSettingOn(flag) ? [key] : []))
    },
  }
  return form
}
