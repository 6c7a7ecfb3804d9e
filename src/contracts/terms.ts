/** How long a contract runs. */
import dayjs from 'dayjs'
import { parseDay } from '@/common/dates'
import type { OptionItem } from '@/dictionary'
import type { DateField, FieldHandler } from '@/forms/types'
import { withUndo } from '@/forms/way-back'

/** The same day that many years later; 29 February becomes the 28th where there is none. */
export const addYears = (day: unknown, years: unknown): string => {
  const date = dayjs(parseDay(day) || null)
  return date.isValid() ? date.add(Number(years) || 0, 'year').format('YYYY-MM-DD') : ''
}

/** In years. */
export const getTermOptions = (): OptionItem[] =>
  ['1', '2', '3', '4', '5'].map((term) => ({ value: term, text: term }))

/** Shown and never typed: the end follows from the first day and the years. */
export const contractEndField: DateField<'validTermYear'> = {
  kind: 'date',
  label: '到期日期',
  key: 'validTermYear',
  marked: true,
  // Never enabled: there is no condition that could hold.
  enable: { any: [] },
}

/** After the first day or the years were changed. Nobody could add an end that is missing. */
export function createEndDateHandler(renew: FieldHandler): FieldHandler {
  const follow = withUndo([contractEndField.key], ['signaTime', 'validTerm'], renew)
  return (form, value, before) => {
    follow(form, value, before)
    if (!form.record[contractEndField.key]) renew(form, value)
  }
}
