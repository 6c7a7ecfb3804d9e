/** How long a contract runs. */
import dayjs from 'dayjs'
import { readDay } from '@/common/dates'
import type { OptionItem } from '@/dictionary'
import type { DateField, Rule } from '@/forms/types'
import { withWayBack } from '@/forms/way-back'

/** The same day that many years later; 29 February becomes the 28th where there is none. */
export const addYears = (day: unknown, years: unknown): string => {
  const date = dayjs(readDay(day) || null)
  return date.isValid() ? date.add(Number(years) || 0, 'year').format('YYYY-MM-DD') : ''
}

/** In years. */
export const termOptions = (): OptionItem[] =>
  ['1', '2', '3', '4', '5'].map((term) => ({ value: term, text: term }))

/** Shown and never typed: the end follows from the first day and the years. */
export const endField: DateField<'validTermYear'> = {
  kind: 'date',
  label: '到期日期',
  key: 'validTermYear',
  marked: true,
  // Never enabled: there is no condition that could hold.
  enable: { any: [] },
}

/** After the first day or the years were changed. Nobody could add an end that is missing. */
export function endBy(renew: Rule): Rule {
  const follow = withWayBack([endField.key], ['signaTime', 'validTerm'], renew)
  return (form, value, before) => {
    follow(form, value, before)
    if (!form.record[endField.key]) renew(form, value)
  }
}
