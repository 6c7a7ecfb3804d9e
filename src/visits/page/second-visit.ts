/** A resident has one visit of a kind a day. A second one adds to it what was entered in its form, and nothing else. */
import { isEmptyFor } from '@/common/emptiness'
import { getMissingFields } from '@/forms/checks'
import { type Carried, enteredIn } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { isAboutThePerson } from '../form/resident-fields'
import type { VisitKind } from '../kind'

const given = (values: FormRecord) =>
  Object.entries(values).filter(([, value]) => !isEmptyFor.required(value))

/**
 * The stored visit of that day with what this form has to add. The values with which the form was opened are from an
 * earlier visit, and only fill a gap that no visit may have.
 */
export function addToVisit(kind: VisitKind, form: Form, opened: Carried, stored: FormRecord): FormRecord {
  const now = form.record
  const blank = Object.entries(now).map(([key, value]) => [
    key,
    kind.blank[key] ?? (Array.isArray(value) ? [] : ''),
  ])
  const record: FormRecord = {
    ...Object.fromEntries(blank),
    ...stored,
    ...Object.fromEntries(given(enteredIn(form, opened))),
  }
  const joined = { ...form, record }
  const missing = getMissingFields(joined, kind.rules(joined))
  const isNeeded = (key: string) =>
    missing.includes(key) || (isAboutThePerson(key) && isEmptyFor.required(record[key]))
  return { ...record, ...Object.fromEntries(given(now).filter(([key]) => isNeeded(key))) }
}
