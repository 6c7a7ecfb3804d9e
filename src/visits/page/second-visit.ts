/** Merges a second visit of the same kind, resident and day into the stored one. */
import { isEmptyFor } from '@/common/emptiness'
import { isSettingOn } from '@/config/settings'
import { type CarriedOverValues, findDateKey, getEnteredValues, getValueNature } from '@/forms/carry-over'
import { getMissingFields } from '@/forms/checks'
import { getConditionKeys, getFieldConditions, omitInapplicableValues } from '@/forms/conditions'
import { type Form, type FormRecord, findField, keysOf } from '@/forms/types'
import { mergeLists } from '@/records/store-record'
import { isSameValue } from '@/records/versions'
import { getMissedVisitReasonKeys, wasResidentMet } from '../form/codes'
import { getDefaultNextVisitDate } from '../form/dates'
import { isResidentKey } from '../form/resident-fields'
import type { VisitKind } from '../kind'

export const getNonEmptyValues = (values: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isEmptyFor.required(value)))

/** Returns the keys of lists that are merged row by row. */
export const getListKeys = ({ drugs }: VisitKind): string[] => [...(drugs ? [drugs.list] : []), 'dietaryList']

/** Merges values into the stored visit. Empty ones don't overwrite anything. */
export const mergeValuesIntoVisit = (
  storedRecord: FormRecord,
  values: FormRecord,
  listKeys: readonly string[],
): FormRecord => ({
  ...values,
  ...storedRecord,
  ...getNonEmptyValues(values),
  ...mergeLists(listKeys, { now: values, shown: {} }, storedRecord),
})

/**
 * Updates a missed visit after the resident was met later that day. The outcome, the doctor and the next date are
 * replaced.
 */
export function markAsMet(
  storedRecord: FormRecord,
  { visitEffect, followupMeth, nextFlupDate, flupDocId, flupDoc = '' }: FormRecord,
): FormRecord {
  const outdatedKeys = ['followupMeth', ...getMissedVisitReasonKeys(storedRecord)].filter(
    (key) => key in storedRecord,
  )
  return {
    ...storedRecord,
    ...Object.fromEntries(outdatedKeys.map((key) => [key, ''])),
    ...getNonEmptyValues({ visitEffect, followupMeth, nextFlupDate }),
    ...(!isEmptyFor.required(flupDocId) && { flupDocId, flupDoc }),
  }
}

/**
 * Returns all keys of the fields with entered measurements, and of their dates. Otherwise half of a blood pressure would
 * come from the stored visit.
 */
function getRelatedMeasurementKeys({ definition }: Form, enteredKeys: readonly string[]): string[] {
  const isMeasured = (key: string) => getValueNature(definition, key) === 'measured'
  const fields = enteredKeys.filter(isMeasured).flatMap((key) => findField(definition, key)?.field ?? [])
  const keys = fields.flatMap(keysOf).filter(isMeasured)
  return [...keys, ...keys.flatMap((key) => findDateKey(definition, key) ?? [])]
}

/** Returns the keys of answers on which entered values depend. The stored answers would hide or lock those values. */
export function getRequiredAnswerKeys(
  form: Form,
  enteredKeys: readonly string[],
  storedRecord: FormRecord,
): string[] {
  const filledKeys = enteredKeys.filter((key) => !isEmptyFor.required(form.record[key]))
  const fields = filledKeys.flatMap((key) => findField(form.definition, key)?.field ?? [])
  const unmetConditions = fields
    .flatMap(getFieldConditions)
    .filter((condition) => !form.holds(condition, storedRecord))
  return unmetConditions.flatMap(getConditionKeys)
}

/** Returns the values that the doctor entered at the second visit of the day, and those that belong to them. */
function getSecondVisitValues(
  { classedBy }: VisitKind,
  form: Form,
  openedValues: CarriedOverValues,
  storedRecord: FormRecord,
): FormRecord {
  const { record } = form
  // The form has filled in these dates itself.
  const automaticDates: FormRecord = {
    checkDate: record.followupDate,
    nextFlupDate: getDefaultNextVisitDate(form),
  }
  const enteredKeys = Object.keys(getEnteredValues(form, openedValues)).filter(
    (key) => record[key] !== automaticDates[key] && !isResidentKey(key),
  )
  const keys = new Set([
    ...enteredKeys,
    ...getRelatedMeasurementKeys(form, enteredKeys),
    ...getRequiredAnswerKeys(form, enteredKeys, storedRecord),
  ])
  // The class depends on these values, so it is stored with them.
  if (classedBy?.some((key) => keys.has(key))) keys.add('followupClass')
  const hasClassChanged =
    keys.has('followupClass') && !isSameValue(record.followupClass, storedRecord.followupClass)
  if (classedBy && hasClassChanged && isSettingOn(form.settings().isAutoAddVisit)) keys.add('nextFlupDate')
  return Object.fromEntries([...keys].map((key) => [key, record[key]]))
}

/**
 * Merges the form of a second visit on the same day into the stored visit. Values with which the form was opened are
 * from an earlier day, and only fill required fields that are still empty.
 */
export function mergeFormIntoVisit(
  kind: VisitKind,
  form: Form,
  openedValues: CarriedOverValues,
  storedRecord: FormRecord,
): FormRecord {
  const formRecord = form.record
  const shouldMarkAsMet =
    !wasResidentMet(storedRecord) &&
    wasResidentMet(formRecord) &&
    !isEmptyFor.required(formRecord.visitEffect)
  const blankEntries = Object.entries(formRecord).map(([key, value]) => [
    key,
    kind.blank[key] ?? (Array.isArray(value) ? [] : ''),
  ])
  const mergedRecord: FormRecord = {
    ...Object.fromEntries(blankEntries),
    ...(shouldMarkAsMet ? markAsMet(storedRecord, formRecord) : storedRecord),
    ...getNonEmptyValues(getSecondVisitValues(kind, form, openedValues, storedRecord)),
  }
  const mergedForm = { ...form, record: mergedRecord }
  const missingKeys = getMissingFields(mergedForm, kind.rules(mergedForm))
  const fillsGap = ([key]: [string, unknown]) =>
    missingKeys.includes(key) || (isResidentKey(key) && isEmptyFor.required(mergedRecord[key]))
  // An answer of the second visit can make a text of the first one inapplicable.
  return omitInapplicableValues(form, storedRecord, {
    ...mergedRecord,
    ...Object.fromEntries(Object.entries(getNonEmptyValues(formRecord)).filter(fillsGap)),
    ...mergeLists(getListKeys(kind), { now: formRecord, shown: openedValues.record }, storedRecord),
  })
}
