/** Lists the values of an earlier visit that can be imported into the open form. */
import { safeDeepClone } from '@/common/clone'
import { parseDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { type CarriedOverValues, findDateKey, getEnteredValues, getValueNature } from '@/forms/carry-over'
import { type Field, type Form, type FormDefinition, type FormRecord, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { getMissedVisitReasonKeys } from '../form/codes'
import { copyListRows } from '../form/copy-list-rows'
import { convertValue, getShownKeys } from './convert-values'
import type { ImportField } from './fields'
import type { ImportMapping } from './mapping'
import { previewValues } from './preview'

/** Values of a field that are only imported together. */
interface ValueGroup {
  /** The first key identifies the group. */
  keys: readonly string[]
  label: string
  /** The key of the value's date. */
  dayKey?: string
}

export interface ImportItem extends ValueGroup {
  /** The title of the card with the field. */
  group: string
  /** The values to import, under the keys of the open form. */
  data: FormRecord
  preview: string
  /** The import would replace a value that was carried over from another record. */
  overwrite: boolean
  /** Can't be imported, because this visit has a value of its own. */
  isKept: boolean
  isPreselected: boolean
}

/**
 * Returns the field's values in groups. Splits a pair whose values differ in nature, such as the weight and its target.
 */
export function getValueGroups(definition: FormDefinition, field: Field): ValueGroup[] {
  // A date is imported together with its value.
  if (field.kind === 'date' && field.datedKey) return []
  const keys = keysOf(field)
  const natures = new Set(keys.map((key) => getValueNature(definition, key)))
  if (field.kind !== 'pair' || natures.size === 1)
    return [
      { keys, label: field.label, dayKey: keys.map((key) => findDateKey(definition, key)).find(Boolean) },
    ]
  return field.keys.map((key, position) => ({
    keys: [key],
    label: `${field.label} ${field.placeholders[position]}`,
  }))
}

export interface ImportContext {
  /** The keys of the earlier visit's kind, and those of the open visit's kind. */
  source: ImportMapping
  target: ImportMapping
  sourceData: FormRecord
  /** The day of the earlier visit. */
  day: string
  form: Form
  /** The form's values when it was opened. */
  opened: CarriedOverValues
}

/** Returns the day of the open visit, or today if it has no date. */
export const getFormDay = ({ record }: Form): string => parseDay(record.followupDate) || today()

export function resolveImportFields(context: ImportContext): ImportItem[] {
  const { source, target, sourceData, day, form, opened: openedValues } = context
  const { definition, settings, state, record, origins } = form
  const convertedFields = (Object.keys(target) as ImportField[]).map((name) => ({
    keys: getShownKeys(target[name]),
    data: convertValue(sourceData, source[name], target[name]),
  }))
  const sameKindEntries = Object.entries(source === target ? sourceData : {}).filter(
    ([, value]) => !isEmptyFor.import(value),
  )
  const availableValues: FormRecord = Object.assign(
    Object.fromEntries(sameKindEntries),
    ...convertedFields.map(({ data }) => data),
  )

  // Some fields are only shown after the import, such as the text for the option "other".
  const formAfterImport = useForm({
    definition,
    settings,
    state,
    record: { ...record, ...availableValues },
  })
  const shownKeys = formAfterImport.shownKeys()

  /** Returns the values of a group, also under the further keys by which the server reads them. */
  const getImportData = ({ keys, dayKey }: ValueGroup): FormRecord => {
    const availableKeys = keys.filter((key) => key in availableValues)
    if (availableKeys.length && dayKey && dayKey in availableValues && shownKeys.includes(dayKey))
      availableKeys.push(dayKey)
    const relatedFields = convertedFields.filter((field) => field.keys.some((key) => keys.includes(key)))
    return Object.assign(
      Object.fromEntries(availableKeys.map((key) => [key, availableValues[key]])),
      ...relatedFields.map(({ data }) => data),
    )
  }
  const enteredValues = getEnteredValues(form, openedValues)
  const isVisitSpecific = (key: string) => ['measured', 'own'].includes(getValueNature(definition, key))
  const missedVisitReasonKeys = getMissedVisitReasonKeys(availableValues)
  // Never preselects the visit class for another disease, because it says nothing about this one.
  const classKeysFromOtherDisease = source === target ? [] : getShownKeys(target.followupClass)
  const isMeasuredOnSameDay = (key: string) =>
    day === getFormDay(form) &&
    getValueNature(definition, key) === 'measured' &&
    !classKeysFromOtherDisease.includes(key)
  const isStillValid = (key: string) =>
    isMeasuredOnSameDay(key) ||
    (!isVisitSpecific(key) &&
      getValueNature(definition, key) !== 'event' &&
      !missedVisitReasonKeys.includes(key))
  const hasCurrentValue = (key: string) =>
    !isEmptyFor.import(record[key]) &&
    (key in enteredValues || (isVisitSpecific(key) && origins[key]?.day === undefined))

  return definition.cards.filter(formAfterImport.isCardShown).flatMap(({ title, fields }) => {
    return fields
      .filter((field) => field.kind !== 'resident' && formAfterImport.isShown(field))
      .flatMap((field) => getValueGroups(definition, field))
      .map((valueGroup) => ({ ...valueGroup, data: getImportData(valueGroup) }))
      .filter(({ data }) => Object.keys(data).length > 0)
      .map((valueGroup) => {
        const isFilled = valueGroup.keys.some((key) => !isEmptyFor.import(record[key]))
        const { keys, dayKey = '' } = valueGroup
        // A date that equals the day of the visit was filled in automatically, so it doesn't prevent the import.
        const wasDateEntered = record[dayKey] !== getFormDay(form)
        const isKept = isFilled && [...keys, ...(wasDateEntered ? [dayKey] : [])].some(hasCurrentValue)
        const overwritesValue = isFilled && !isKept
        // Drugs for another disease aren't preselected if the form has some already. In a stored visit none are, because
        // some may have been stopped.
        const isList = valueGroup.keys.some((key) => Array.isArray(valueGroup.data[key]))
        const shouldLeaveListUnselected = isList && (state.editing || (source !== target && overwritesValue))
        return {
          ...valueGroup,
          group: title,
          preview: previewValues(form, valueGroup.keys, valueGroup.data),
          overwrite: overwritesValue,
          isKept,
          isPreselected: !isKept && valueGroup.keys.every(isStillValid) && !shouldLeaveListUnselected,
        }
      })
  })
}

/** Returns copies of the selected values, because the doctor may edit them in the form. */
export function buildImportData(items: readonly ImportItem[], selectedKeys: readonly string[]) {
  const selectedItems = items.filter(({ keys, isKept }) => !isKept && selectedKeys.includes(keys[0]!))
  const importedValues = selectedItems.flatMap(({ data }) => Object.entries(safeDeepClone(data)))
  const data = copyListRows(Object.fromEntries(importedValues))
  return { data, count: selectedItems.length, fields: selectedItems }
}
