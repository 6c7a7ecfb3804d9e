/** What a new visit begins with: nothing but who and when, or what the last one says of the resident. */
import { today } from '@/common/dates'
import { text } from '@/common/values'
import type { SetOptions, SignBookData, UserInfo } from '@/config/types'
import { settingAt } from '@/forms/conditions'
import { type FormRecord, fieldWith } from '@/forms/types'
import { newVisitDates } from '../form/dates'
import { newMedicationRows } from '../form/medication/copied-rows'
import type { VisitKind } from '../kind'

export interface Surroundings {
  settings: SetOptions
  signBookData: SignBookData
  userInfo: UserInfo
}

const hiddenFields = ({ form }: VisitKind, { settings }: Surroundings) =>
  (settingAt(settings, form.hiddenFields ?? '') ?? {}) as Record<string, unknown>

const emptied = ({ blank }: VisitKind, keys: readonly string[]): FormRecord =>
  Object.fromEntries(keys.map((key) => [key, blank[key] ?? '']))

/** The institution at which it is recorded, for kinds that note it. */
export const unitOf = ({ notesUnit }: VisitKind, { signBookData }: Surroundings): FormRecord =>
  notesUnit ? { visitUnit: text(signBookData.hosNameCode) } : {}

export function datesOfToday(kind: VisitKind, around: Surroundings): FormRecord {
  if (kind.unscheduled) return { followupDate: today(), nextFlupDate: '' }
  const dates = newVisitDates()
  if (!fieldWith(kind.form, 'checkDate') && !('checkDate' in kind.blank)) return dates
  return { ...dates, checkDate: hiddenFields(kind, around).checkDate === true ? '' : dates.followupDate }
}

export function firstVisit(kind: VisitKind, around: Surroundings, values: FormRecord): FormRecord {
  const { name, doctorNo } = around.userInfo.doctorInfo ?? {}
  const doctor = { flupDoc: text(name), flupDocId: text(doctorNo) }
  return { ...kind.blank, ...doctor, ...unitOf(kind, around), ...values, ...datesOfToday(kind, around) }
}

/** What a form hides is not handed on from one visit to the next. */
const EMPTIED_WHEN_HIDDEN: Readonly<Record<string, readonly string[]>> = {
  noVisitReason: ['noVisitReason', 'noVisitReasonOtherNot'],
  glyHemo: ['glyHemo'],
  sixMinWalkDistance: ['sixMinWalkDistance'],
}

/** What stays true of the resident from one visit to the next. */
export function copyOf(kind: VisitKind, around: Surroundings, form: FormRecord): FormRecord {
  const { blank, measured, signature, drugs } = kind
  const hidden = hiddenFields(kind, around)
  const unseen = Object.entries(EMPTIED_WHEN_HIDDEN).flatMap(([key, keys]) =>
    hidden[key] === true ? keys : [],
  )
  return {
    ...blank,
    ...form,
    ...emptied(kind, [...measured, 'photo', ...(signature ? [signature] : []), ...unseen]),
    ...(drugs && { [drugs.list]: newMedicationRows(form[drugs.list]) }),
    ...unitOf(kind, around),
  }
}
