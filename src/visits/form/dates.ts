/** When a visit took place and when the next one is due. */
import dayjs from 'dayjs'
import { addMonths, parseDay, today } from '@/common/dates'
import { toText } from '@/common/values'
import { isSettingOn } from '@/config/settings'
import type { FieldHandler, Form, FormRecord } from '@/forms/types'
import { combineHandlers, withUndo } from '@/forms/way-back'
import { platform } from '@/platform'
import { NOT_SATISFACTORY, wasResidentMet } from './codes'

const MONTHS_BETWEEN = 3
const DAYS_TO_ADDITIONAL_VISIT = 13

/** When an additional visit is due: as many days after this one as the settings say. */
export function getAppendFollowUpDate(
  day: string,
  { followUpNextDateInterval }: { followUpNextDateInterval?: string | number | null },
): string {
  const next = dayjs(parseDay(day) || null).add(
    Number(followUpNextDateInterval || DAYS_TO_ADDITIONAL_VISIT),
    'day',
  )
  return next.isValid() ? next.format('YYYY-MM-DD') : ''
}

export const getUsualNextDate = (followupDate: unknown) => addMonths(toText(followupDate), MONTHS_BETWEEN)

const needsAdditional = ({ record, settings }: Form) =>
  isSettingOn(settings().isAutoAddVisit) && record.followupClass === NOT_SATISFACTORY

/** When the next visit is due unless the doctor says something else. */
export const getPlannedDate = (form: Form): string =>
  needsAdditional(form)
    ? getAppendFollowUpDate(toText(form.record.followupDate), form.settings())
    : getUsualNextDate(form.record.followupDate)

/** What is no day stays as it is, for the doctor to see and to correct. */
const asDay = (value: unknown) => parseDay(value) || toText(value)

/** A stored visit keeps its dates; only what is missing is added. Whoever is lost or has left needs no next date. */
export function completeVisitDates(record: FormRecord): FormRecord {
  const followupDate = asDay(record.followupDate) || today()
  const nextFlupDate = asDay(record.nextFlupDate)
  if (nextFlupDate || !wasResidentMet(record)) return { followupDate, nextFlupDate }
  return { followupDate, nextFlupDate: getUsualNextDate(followupDate) }
}

export const proposeNextDate: FieldHandler = (form) =>
  form.fill({ nextFlupDate: getUsualNextDate(form.record.followupDate) })

/** An additional visit, some days after this one. */
export const planAdditionalVisit: FieldHandler = (form) => {
  const followupDate = toText(form.record.followupDate)
  form.fill({ nextFlupDate: getAppendFollowUpDate(followupDate, form.settings()) })
  const isSeen = form.shownKeys().includes('nextFlupDate')
  if (isSeen && isSettingOn(form.state.editing) && followupDate && followupDate < today()) {
    const notice = `基于设置和历史记录，下次随访日期已由(${followupDate})自动推算`
    platform.feedback.toast({ text: notice, duration: 3000 })
  }
}

/** After the visit's date or class changed. */
export const updateNextDate: FieldHandler = (form, value) => {
  const renew = needsAdditional(form) ? planAdditionalVisit : proposeNextDate
  renew(form, value)
}

/** After the outcome changed. Who is looked after needs a next date, which the doctor can't always choose. */
export const planMissingDate: FieldHandler = (form, value) => {
  if (!form.record.nextFlupDate) updateNextDate(form, value)
}

/** Examinations are of the visit's day, unless the doctor says something else. A picture was taken on any. */
const isUndated = (form: Form, key: string) =>
  key === 'checkDate' && !form.record[key] && form.shownKeys().includes(key)

/** With a new value: the day that stands at `key` came along with the old one, or nobody knew it. */
export const createDateHandler =
  (key: string): FieldHandler =>
  (form) => {
    if (form.origins[key] || isUndated(form, key)) form.fill({ [key]: form.record.followupDate })
  }

/** Nothing is left of what stood there. */
const isRewritten = (now: string, before: string) =>
  now.length < 2 || (now[0] !== before[0] && !now.includes(before) && !before.includes(now))

/**
 * Another finding is of the visit's day. Whoever has taken the old one out writes another, be it in the same words. After
 * the day of the visit a finding is mostly completed or corrected, and as old as before.
 */
export function createFindingDateHandler(finding: string, day: string): FieldHandler {
  const renew = createDateHandler(day)
  const follow = withUndo([day], [finding], renew)
  return (form, value, before) => {
    const { record, undoEntries: replaced, state } = form
    if (isRewritten(toText(value).trim(), toText(before?.[finding]).trim())) {
      replaced.delete(follow)
      renew(form, value)
    } else if (!state.editing || record.followupDate === today()) follow(form, value, before)
  }
}

/** A new visit begins with today's date, also for its examinations, and many are entered days later. */
const moveExaminations: FieldHandler = (form, value, before) => {
  const { record, origins, state } = form
  const examined = toText(record.checkDate)
  const isOfVisit = !isSettingOn(state.editing) && examined && !origins.checkDate
  if (isOfVisit && value && (examined === before?.followupDate || examined > toText(value)))
    form.fill({ checkDate: value })
}

/** After the doctor has changed the date of the visit. */
export const moveNextDate = withUndo(['nextFlupDate'], ['followupDate'], updateNextDate)

export const onVisitDateChange = combineHandlers([
  withUndo(['checkDate'], ['followupDate'], moveExaminations),
  moveNextDate,
])
