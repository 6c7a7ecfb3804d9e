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

export interface FormOptions {
  definition: FormDefinition
  record: FormRecord
  settings: () => SetOptions
  state?: FormState
}

export function useForm({ definition, record: initialRecord, settings, state = {} }: FormOptions): Form {
  const record = reactive<FormRecord>({ ...initialRecord })
  const formState = reactive(state)
  const errors = reactive<Record<string, string>>({})
  const origins = reactive<Origins>({})
  const suggestions = shallowReactive<Record<string, ReadingSuggestion>>({})
  const undoEntries: Form['undoEntries'] = new Map()
  /** Values from before the doctor began to type, by key. Removed when the input loses focus. */
  const valuesBeforeTyping: FormRecord = {}
  /** The last typed values, by key. `load` keeps them, because the form may only show an earlier record for a while. */
  const typedValues: FormRecord = {}
  const optionLists = new Map<OptionListName, OptionItem[]>()
  const getConditionContext = () => ({
    record,
    settings: settings(),
    state: formState,
    options: (source: OptionSource) => form.options(source),
  })

  const isHiddenBySetting = (field: Field) =>
    field.hideable &&
    definition.hiddenFields !== undefined &&
    keysOf(field).some((key) => getSettingByPath(settings(), `${definition.hiddenFields}.${key}`) === true)

  const form: Form = {
    definition,
    record,
    state: formState,
    settings,
    errors,
    origins,
    suggestions,
    undoEntries,
    options(source) {
      if (typeof source === 'function') return source(form)
      const optionList = optionLists.get(source) ?? copyOptions(source)
      optionLists.set(source, optionList)
      return optionList
    },
    isCardShown: (card) => isConditionMet(card.show, getConditionContext()),
    isShown: (field) => !isHiddenBySetting(field) && isConditionMet(field.show, getConditionContext()),
    isEnabled: (field) => formState.locked !== true && isConditionMet(field.enable, getConditionContext()),
    isMarked: (field) =>
      typeof field.marked === 'object'
        ? isConditionMet(field.marked, getConditionContext())
        : field.marked === true,
    holds: (condition, checkedRecord = record) =>
      isConditionMet(condition, { ...getConditionContext(), record: checkedRecord }),
    load(nextRecord, nextOrigins = {}) {
      // Deletes all keys first, so that the record gets the key order of the new one. The detection of unsaved changes
      // depends on it.
      for (const key of Object.keys(record)) delete record[key]
      Object.assign(record, nextRecord)
      for (const valuesByKey of [errors, origins, valuesBeforeTyping])
        for (const key of Object.keys(valuesByKey)) delete valuesByKey[key]
      undoEntries.clear()
      Object.assign(origins, nextOrigins)
    },
    fill(values, newOrigins = {}) {
      for (const [key, value] of Object.entries(values)) {
        record[key] = value
        delete errors[key]
        delete suggestions[key]
        delete typedValues[key]
        if (newOrigins[key]) origins[key] = newOrigins[key]
        else delete origins[key]
      }
    },
    enterValues(values, origin) {
      const keys = Object.keys(values)
      // A reading is no typo, so what it overwrites can't be undone.
      for (const [handler, { from }] of undoEntries)
        if (from.some((key) => key in values)) undoEntries.delete(handler)
      const filledKeys = keys.filter((key) => !isBlank(values[key]))
      form.fill(values, Object.fromEntries(filledKeys.map((key) => [key, { text: origin }])))
      const keysByField = new Map(keys.map((key) => [findField(definition, key)?.field, key]))
      for (const [field, key] of keysByField) {
        const { input, change, blur } = field?.on ?? {}
        for (const handler of [input, change, blur]) handler?.(form, record[key])
      }
    },
    set(field, key, value, event) {
      const formerValue = record[key]
      const isUnchanged = formerValue === value
      // Selecting the same option again confirms it for today, so it no longer counts as copied from an earlier record.
      if (!isUnchanged || event === 'change') delete origins[key]
      if (isUnchanged) return
      record[key] = value
      // The first keystroke removes an old suggestion. A reading that arrives while the doctor types stays visible.
      if (!(key in valuesBeforeTyping)) delete suggestions[key]
      if (event === 'input') {
        typedValues[key] = value
        if (!(key in valuesBeforeTyping)) valuesBeforeTyping[key] = formerValue
      }
      delete errors[key]
      field.on?.[event]?.(form, value, { [key]: formerValue })
    },
    blur(field, value) {
      const typedKeys = keysOf(field).filter((key) => key in valuesBeforeTyping)
      const formerValues = Object.fromEntries(typedKeys.map((key) => [key, valuesBeforeTyping[key]]))
      for (const key of typedKeys) delete valuesBeforeTyping[key]
      field.on?.blur?.(form, value, typedKeys.length ? formerValues : undefined)
    },
    // A text such as "不适用" is no typed number, so a reading may replace it.
    isTyped: (key) => /\d/.test(String(typedValues[key] ?? '')) && typedValues[key] === record[key],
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
      const hiddenFields = definition.hiddenFields
        ? getSettingByPath(settings(), definition.hiddenFields)
        : undefined
      return Object.entries(hiddenFields ?? {}).flatMap(([key, flag]) => (isSettingOn(flag) ? [key] : []))
    },
  }
  return form
}
