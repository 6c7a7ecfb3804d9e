/** A resident has one visit of a kind a day. What else is said of that day adds to it. */
import { isEmptyFor } from '@/common/emptiness'
import { getMissingFields } from '@/forms/checks'
import { type Carried, enteredIn, natureOf } from '@/forms/natures'
import { type Form, type FormRecord, fieldWith, keysOf } from '@/forms/types'
import { joinLists } from '@/records/store-record'
import { usualNextDate } from '../form/dates'
import { isAboutThePerson } from '../form/resident-fields'
import type { VisitKind } from '../kind'

const given = (values: FormRecord) =>
  Object.entries(values).filter(([, value]) => !isEmptyFor.required(value))

/** The lists whose rows are joined one by one. */
export const listsOf = ({ drugs }: VisitKind): string[] => [...(drugs ? [drugs.list] : []), 'dietaryList']

/** The stored visit with what another source has to say of that day. What is empty there leaves the stored value alone. */
export const joinVisit = (stored: FormRecord, values: FormRecord, lists: readonly string[]): FormRecord => ({
  ...values,
  ...stored,
  ...Object.fromEntries(given(values)),
  ...joinLists(lists, { now: values, shown: {} }, stored),
})

/**
 * What was entered, with the rest of each measurement: of two pressures or of a questionnaire's answers half would be
 * from the stored visit, and nobody's.
 */
function measuredTogether({ table, record }: Form, entered: FormRecord): FormRecord {
  const keys = Object.keys(entered).flatMap((key) => {
    const { field } = fieldWith(table, key) ?? {}
    return field ? keysOf(field).filter((other) => natureOf(table, other) === 'measured') : []
  })
  return { ...Object.fromEntries(keys.map((key) => [key, record[key]])), ...entered }
}

/** Without the dates that the form has proposed when the doctor chose the visit's day. */
function withoutProposals(entered: FormRecord, { followupDate }: FormRecord): FormRecord {
  const proposed: FormRecord = { checkDate: followupDate, nextFlupDate: usualNextDate(followupDate) }
  return Object.fromEntries(Object.entries(entered).filter(([key, value]) => value !== proposed[key]))
}

/**
 * The stored visit with what was entered in the form of a second one. The values with which that was opened are from an
 * earlier day, and only fill a gap that no visit may have.
 */
export function addToVisit(kind: VisitKind, form: Form, opened: Carried, stored: FormRecord): FormRecord {
  const now = form.record
  const blank = Object.entries(now).map(([key, value]) => [
    key,
    kind.blank[key] ?? (Array.isArray(value) ? [] : ''),
  ])
  const entered = withoutProposals(enteredIn(form, opened), now)
  const record: FormRecord = {
    ...Object.fromEntries(blank),
    ...stored,
    ...Object.fromEntries(given(measuredTogether(form, entered))),
  }
  const joined = { ...form, record }
  const missing = getMissingFields(joined, kind.rules(joined))
  const isNeeded = (key: string) =>
    missing.includes(key) || (isAboutThePerson(key) && isEmptyFor.required(record[key]))
  return {
    ...record,
    ...Object.fromEntries(given(now).filter(([key]) => isNeeded(key))),
    ...joinLists(listsOf(kind), { now, shown: opened.record }, stored),
  }
}
