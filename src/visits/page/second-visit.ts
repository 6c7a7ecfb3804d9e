/** A resident has one visit of a kind a day. What else is said of that day adds to it. */
import { isEmptyFor } from '@/common/emptiness'
import { isSettingOn } from '@/config/settings'
import { getMissingFields } from '@/forms/checks'
import { getAnswerConditions, getConditionKeys, omitInapplicableValues } from '@/forms/conditions'
import { type CarriedOverValues, findDateKey, getEnteredValues, getValueNature } from '@/forms/natures'
import { type Form, type FormRecord, findField, keysOf } from '@/forms/types'
import { mergeLists } from '@/records/store-record'
import { isSameValue } from '@/records/versions'
import { getMissedVisitKeys, wasResidentMet } from '../form/codes'
import { getPlannedDate } from '../form/dates'
import { isPersonKey } from '../form/resident-fields'
import type { VisitKind } from '../kind'

export const getNonEmptyValues = (values: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isEmptyFor.required(value)))

/** The lists whose rows are joined one by one. */
export const getListKeys = ({ drugs }: VisitKind): string[] => [...(drugs ? [drugs.list] : []), 'dietaryList']

/** The stored visit with what another source has to say of that day. What is empty there leaves the stored value alone. */
export const mergeVisit = (stored: FormRecord, values: FormRecord, lists: readonly string[]): FormRecord => ({
  ...values,
  ...stored,
  ...getNonEmptyValues(values),
  ...mergeLists(lists, { now: values, shown: {} }, stored),
})

/**
 * Who was missed in the morning may be met in the afternoon: then the day has that outcome, and was met so and by them. The
 * next date was for the next attempt.
 */
export function markAsMet(
  stored: FormRecord,
  { visitEffect, followupMeth, nextFlupDate, flupDocId, flupDoc = '' }: FormRecord,
): FormRecord {
  const outdated = ['followupMeth', ...getMissedVisitKeys(stored)].filter((key) => key in stored)
  return {
    ...stored,
    ...Object.fromEntries(outdated.map((key) => [key, ''])),
    ...getNonEmptyValues({ visitEffect, followupMeth, nextFlupDate }),
    ...(!isEmptyFor.required(flupDocId) && { flupDocId, flupDoc }),
  }
}

/**
 * The other values of what was measured, and its day: of two pressures or of a questionnaire's answers half would be from
 * the stored visit, and nobody's.
 */
function measuredBeside({ definition: table }: Form, entered: readonly string[]): string[] {
  const isMeasured = (key: string) => getValueNature(table, key) === 'measured'
  const fields = entered.filter(isMeasured).flatMap((key) => findField(table, key)?.field ?? [])
  const keys = fields.flatMap(keysOf).filter(isMeasured)
  return [...keys, ...keys.flatMap((key) => findDateKey(table, key) ?? [])]
}

/** The answers that ask for a text which was typed here, where those of the stored visit would hide or lock it. */
export function getRequiredAnswerKeys(form: Form, entered: readonly string[], stored: FormRecord): string[] {
  const given = entered.filter((key) => !isEmptyFor.required(form.record[key]))
  const fields = given.flatMap((key) => findField(form.definition, key)?.field ?? [])
  const conditions = fields.flatMap(getAnswerConditions).filter((condition) => !form.holds(condition, stored))
  return conditions.flatMap(getConditionKeys)
}

/** What the second visit has to say of that day: what was entered in its form, with what belongs to that. */
function saidIn(
  { classedBy }: VisitKind,
  form: Form,
  opened: CarriedOverValues,
  stored: FormRecord,
): FormRecord {
  const { record } = form
  // The form has filled them in by itself.
  const dates: FormRecord = {
    checkDate: record.followupDate,
    nextFlupDate: getPlannedDate(form),
  }
  const entered = Object.keys(getEnteredValues(form, opened)).filter(
    (key) => record[key] !== dates[key] && !isPersonKey(key),
  )
  const keys = new Set([
    ...entered,
    ...measuredBeside(form, entered),
    ...getRequiredAnswerKeys(form, entered, stored),
  ])
  // The doctor saw the class beside the values that it judges.
  if (classedBy?.some((key) => keys.has(key))) keys.add('followupClass')
  const isReclassed = keys.has('followupClass') && !isSameValue(record.followupClass, stored.followupClass)
  if (classedBy && isReclassed && isSettingOn(form.settings().isAutoAddVisit)) keys.add('nextFlupDate')
  return Object.fromEntries([...keys].map((key) => [key, record[key]]))
}

/**
 * The stored visit with what was entered in the form of a second one. The values with which that was opened are from an
 * earlier day, and only fill a gap that no visit may have.
 */
export function mergeFormIntoVisit(
  kind: VisitKind,
  form: Form,
  opened: CarriedOverValues,
  stored: FormRecord,
): FormRecord {
  const now = form.record
  const isMetSince = !wasResidentMet(stored) && wasResidentMet(now) && !isEmptyFor.required(now.visitEffect)
  const blank = Object.entries(now).map(([key, value]) => [
    key,
    kind.blank[key] ?? (Array.isArray(value) ? [] : ''),
  ])
  const record: FormRecord = {
    ...Object.fromEntries(blank),
    ...(isMetSince ? markAsMet(stored, now) : stored),
    ...getNonEmptyValues(saidIn(kind, form, opened, stored)),
  }
  const joined = { ...form, record }
  const missing = getMissingFields(joined, kind.rules(joined))
  const isNeeded = ([key]: [string, unknown]) =>
    missing.includes(key) || (isPersonKey(key) && isEmptyFor.required(record[key]))
  // An answer of the afternoon can hide a text of the morning.
  return omitInapplicableValues(form, stored, {
    ...record,
    ...Object.fromEntries(Object.entries(getNonEmptyValues(now)).filter(isNeeded)),
    ...mergeLists(getListKeys(kind), { now, shown: opened.record }, stored),
  })
}
