/** Updates the values of a visit that was reassigned to another resident. */
import { type CarriedOverValues, getValueNature, isDateWithoutFinding } from '@/forms/carry-over'
import type { Form, FormRecord } from '@/forms/types'
import { mergeLists } from '@/records/store-record'
import { isSameValue } from '@/records/versions'
import { SERVER_IDENTITY_KEYS } from '../deleted-visits'
import { isResidentKey } from '../form/resident-fields'
import { getValueGroups } from '../history-import/items'
import type { VisitKind } from '../kind'
import { getListKeys, getRequiredAnswerKeys } from './second-visit'

/** Keys about the meeting itself. Their values stay when the visit is reassigned to another resident. */
const RESIDENT_INDEPENDENT_KEYS = ['followupMeth', 'visitEffect', 'flupDocId', 'flupDoc', 'visitUnit']

/**
 * Keeps entered values, and what belongs to them: the rest of a pair, the date, the visit class. Replaces carried-over
 * and unchanged initial values by the initial values for the new resident. Returns only the replacements.
 */
export function getReplacementValues(
  kind: VisitKind,
  form: Form,
  formerInitialValues: CarriedOverValues,
  newInitialValues: CarriedOverValues,
): CarriedOverValues {
  const { definition, record } = form
  const { record: newInitialRecord, origins } = newInitialValues
  const isCarriedOver = (key: string) => form.origins[key]?.day !== undefined
  const isEntered = (key: string) =>
    !isCarriedOver(key) &&
    !isSameValue(record[key], formerInitialValues.record[key]) &&
    !isDateWithoutFinding(definition, record, key)
  const relatedKeyGroups = definition.cards
    .flatMap(({ fields }) => fields.flatMap((field) => getValueGroups(definition, field)))
    .map(({ keys, dayKey }) => [...keys, ...(dayKey ? [dayKey] : [])])
  const enteredKeys = Object.keys(record).filter(isEntered)
  const keptKeys = new Set([
    ...enteredKeys,
    ...relatedKeyGroups.filter((keys) => keys.some(isEntered)).flat(),
    ...getRequiredAnswerKeys(form, enteredKeys, newInitialRecord),
  ])
  if (kind.classedBy?.some((key) => keptKeys.has(key))) keptKeys.add('followupClass')
  const listKeys = getListKeys(kind).filter((key) => key in record)
  const isReplaceable = (key: string) =>
    ![...RESIDENT_INDEPENDENT_KEYS, ...SERVER_IDENTITY_KEYS, ...listKeys].includes(key) &&
    !keptKeys.has(key) &&
    !isResidentKey(key) &&
    getValueNature(definition, key) !== 'own'
  const replacedKeys = Object.keys({ ...formerInitialValues.record, ...newInitialRecord }).filter(
    isReplaceable,
  )
  const initialLists = Object.fromEntries(
    listKeys.map((key) => [key, (isCarriedOver(key) ? record : formerInitialValues.record)[key]]),
  )
  const newValues: FormRecord = {
    ...Object.fromEntries(replacedKeys.map((key) => [key, newInitialRecord[key] ?? ''])),
    ...mergeLists(listKeys, { now: record, shown: initialLists }, newInitialRecord),
  }
  // Returns carried-over values even if they are equal, because their origin changes.
  const changedKeys = Object.keys(newValues).filter(
    (key) => isCarriedOver(key) || !isSameValue(newValues[key], record[key]),
  )
  // A list with entered rows belongs to this visit, so it has no earlier origin.
  const newOriginEntries = Object.entries(origins).filter(([key]) =>
    isSameValue(newValues[key], newInitialRecord[key]),
  )
  return {
    record: Object.fromEntries(changedKeys.map((key) => [key, newValues[key]])),
    origins: Object.fromEntries(newOriginEntries),
  }
}
