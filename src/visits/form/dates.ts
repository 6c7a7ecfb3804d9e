/** The dates of a visit, of its examinations, and of the next visit. */
import dayjs from 'dayjs'
import { addMonths, parseDay, today } from '@/common/dates'
import { toText } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import type { FieldHandler, Form, FormRecord } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/undo'
import { platform } from '@/platform'
import { UNSATISFACTORY_CLASS, wasResidentMet } from './codes'

const MONTHS_BETWEEN_VISITS = 3
const DAYS_TO_ADDITIONAL_VISIT = 13

/** Returns the date of an additional visit. The interval is a setting. */
export function getAppendFollowUpDate(
  day: string,
  { followUpNextDateInterval }: { followUpNextDateInterval?: string | number | null },
): string {
  const additionalVisitDate = dayjs(parseDay(day) || null).add(
    Number(followUpNextDateInterval || DAYS_TO_ADDITIONAL_VISIT),
    'day',
  )
  return additionalVisitDate.isValid() ? additionalVisitDate.format('YYYY-MM-DD') : ''
}

export const getUsualNextVisitDate = (followupDate: unknown) =>
  addMonths(toText(followupDate), MONTHS_BETWEEN_VISITS)

const needsAdditionalVisit = ({ record, settings }: Form) =>
  isSettingOn(settings().isAutoAddVisit) && record.followupClass === UNSATISFACTORY_CLASS

/** Returns the date of an additional visit if one is needed, or else the usual next date. */
export const getDefaultNextVisitDate = (form: Form): string =>
  needsAdditionalVisit(form)
    ? getAppendFollowUpDate(toText(form.record.followupDate), form.settings())
    : getUsualNextVisitDate(form.record.followupDate)

/** Keeps a text that isn't a date, so that the doctor can correct it. */
const toDayOrText = (value: unknown) => parseDay(value) || toText(value)

/** Fills in missing dates of a stored visit. No next date is needed if the resident was missed or care has ended. */
export function getCompleteVisitDates(record: FormRecord): FormRecord {
  const followupDate = toDayOrText(record.followupDate) || today()
  const nextFlupDate = toDayOrText(record.nextFlupDate)
  if (nextFlupDate || !wasResidentMet(record)) return { followupDate, nextFlupDate }
  return { followupDate, nextFlupDate: getUsualNextVisitDate(followupDate) }
}

export const fillInUsualNextVisitDate: FieldHandler = (form) =>
  form.fill({ nextFlupDate: getUsualNextVisitDate(form.record.followupDate) })

/** Fills in the date of an additional visit. When an earlier visit is edited, a toast points out the new date. */
export const fillInAdditionalVisitDate: FieldHandler = (form) => {
  const followupDate = toText(form.record.followupDate)
  form.fill({ nextFlupDate: getAppendFollowUpDate(followupDate, form.settings()) })
  const isNextDateShown = form.shownKeys().includes('nextFlupDate')
  if (isNextDateShown && isSettingOn(form.state.editing) && followupDate && followupDate < today()) {
    const notice = `基于设置和历史记录，下次随访日期已由(${followupDate})自动推算`
    platform.feedback.toast({ text: notice, duration: 3000 })
  }
}

/** Recalculates the next date after the visit's date or class has changed. */
export const updateNextVisitDate: FieldHandler = (form, value) => {
  const fillInNextVisitDate = needsAdditionalVisit(form)
    ? fillInAdditionalVisitDate
    : fillInUsualNextVisitDate
  fillInNextVisitDate(form, value)
}

/**
 * Fills in a missing next date after the outcome has changed. The doctor can't do it if the server has locked the field.
 */
export const fillInMissingNextVisitDate: FieldHandler = (form, value) => {
  if (!form.record.nextFlupDate) updateNextVisitDate(form, value)
}

/**
 * Returns whether the form shows an empty examination date. Only this date is that of the visit by default: other
 * findings, such as an X-ray, can be from any day.
 */
const isEmptyExaminationDate = (form: Form, key: string) =>
  key === 'checkDate' && !form.record[key] && form.shownKeys().includes(key)

/**
 * Returns a handler that gives a new measurement the date of the visit, if the former date was carried over or is
 * missing.
 */
export const createMeasurementDateHandler =
  (key: string): FieldHandler =>
  (form) => {
    if (form.origins[key] || isEmptyExaminationDate(form, key)) form.fill({ [key]: form.record.followupDate })
  }

/** Returns whether the doctor has replaced the text instead of correcting it. */
const isRewritten = (now: string, before: string) =>
  now.length < 2 || (now[0] !== before[0] && !now.includes(before) && !before.includes(now))

/**
 * Returns a handler that gives a changed finding the date of the visit. Undoing the change restores the former date. In
 * a stored visit of an earlier day, only a replaced text gets a new date.
 */
export function createFindingDateHandler(findingKey: string, dateKey: string): FieldHandler {
  const updateFindingDate = createMeasurementDateHandler(dateKey)
  const updateFindingDateWithUndo = withUndo([dateKey], [findingKey], updateFindingDate)
  return (form, value, before) => {
    const { record, undoEntries, state } = form
    if (isRewritten(toText(value).trim(), toText(before?.[findingKey]).trim())) {
      undoEntries.delete(updateFindingDateWithUndo)
      updateFindingDate(form, value)
    } else if (!state.editing || record.followupDate === today())
      updateFindingDateWithUndo(form, value, before)
  }
}

/** Moves the examination date with the date of a new visit. Many visits are entered days later. */
const updateExaminationDate: FieldHandler = (form, value, before) => {
  const { record, origins, state } = form
  const examinationDay = toText(record.checkDate)
  const shouldFollowVisitDate = !isSettingOn(state.editing) && examinationDay && !origins.checkDate
  if (
    shouldFollowVisitDate &&
    value &&
    (examinationDay === before?.followupDate || examinationDay > toText(value))
  )
    form.fill({ checkDate: value })
}

/** Runs after the doctor has changed the date of the visit. */
export const updateNextVisitDateWithUndo = withUndo(['nextFlupDate'], ['followupDate'], updateNextVisitDate)

export const onVisitDateChange = combineHandlers([
  withUndo(['checkDate'], ['followupDate'], updateExaminationDate),
  updateNextVisitDateWithUndo,
])
