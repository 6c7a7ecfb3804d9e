/** The term of a contract and its end date. */
import dayjs from 'dayjs'
import { parseDay } from '@/common/dates'
import type { OptionItem } from '@/dictionary'
import type { DateField, FieldHandler } from '@/forms/types'
import { withUndo } from '@/forms/undo'

/** 29 February becomes 28 February if the year has no leap day. */
export const addYears = (day: unknown, years: unknown): string => {
  const date = dayjs(parseDay(day) || null)
  return date.isValid() ? date.add(Number(years) || 0, 'year').format('YYYY-MM-DD') : ''
}

/** Terms in years. */
export const getTermOptions = (): OptionItem[] =>
  ['1', '2', '3', '4', '5'].map((term) => ({ value: term, text: term }))

/** Calculated from the first day and the term, so the doctor can't edit it. */
export const contractEndField: DateField<'validTermYear'> = {
  kind: 'date',
  label: '到期日期',
  key: 'validTermYear',
  marked: true,
  // An empty condition is never true, so the field stays disabled.
  enable: { any: [] },
}

/** Handles changes of the first day and the term. Also fills in a missing end date, which the doctor can't type. */
export function createEndDateHandler(updateEndDate: FieldHandler): FieldHandler {
  const updateEndDateWithUndo = withUndo([contractEndField.key], ['signaTime', 'validTerm'], updateEndDate)
  return (form, value, before) => {
    updateEndDateWithUndo(form, value, before)
    if (!form.record[contractEndField.key]) updateEndDate(form, value)
  }
}
