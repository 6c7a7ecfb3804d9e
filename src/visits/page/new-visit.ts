/** What a new visit begins with: nothing but who and when, or what the last one says of the resident. */
import { today } from '@/common/dates'
import { toText } from '@/common/values'
import type { SetOptions, SignBookData, UserInfo } from '@/config/types'
import { getSettingByPath } from '@/forms/conditions'
import { type CarriedOverValues, carryOver, findUndatedKeys } from '@/forms/natures'
import { type FormRecord, findField } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'
import { getMissedVisitKeys, REFERRAL_KEYS, wasResidentMet } from '../form/codes'
import { getUsualNextDate } from '../form/dates'
import { copyListRows } from '../form/medication/copied-rows'
import { doctorName } from '../history-import/place'
import type { VisitKind } from '../kind'

export interface VisitContext {
  settings: SetOptions
  signBookData: SignBookData
  userInfo: UserInfo
}

/** What a visit says, and the day on which it was true. */
export interface Earlier {
  record: FormRecord
  day: string
}

const hiddenFields = ({ form }: VisitKind, { settings }: VisitContext) =>
  (getSettingByPath(settings, form.hiddenFields ?? '') ?? {}) as Record<string, unknown>

/** The institution at which it is recorded, for kinds that note it. */
export const getInstitutionFields = ({ notesUnit }: VisitKind, { signBookData }: VisitContext): FormRecord =>
  notesUnit ? { visitUnit: toText(signBookData.hosNameCode) } : {}

function datesOf(kind: VisitKind, around: VisitContext, followupDate: string): FormRecord {
  if (kind.unscheduled) return { followupDate, nextFlupDate: '' }
  const dates = { followupDate, nextFlupDate: getUsualNextDate(followupDate) }
  if (!findField(kind.form, 'checkDate') && !('checkDate' in kind.blank)) return dates
  return { ...dates, checkDate: hiddenFields(kind, around).checkDate === true ? '' : followupDate }
}

function makerOf({ userInfo }: VisitContext): FormRecord {
  const { name, doctorNo } = userInfo.doctorInfo ?? {}
  return { flupDoc: toText(name), flupDocId: toText(doctorNo) }
}

/** Of somebody without earlier visits. */
export function createBlankVisit(
  kind: VisitKind,
  around: VisitContext,
  { record, origins }: CarriedOverValues,
  day = today(),
): CarriedOverValues {
  const begun = { ...makerOf(around), ...getInstitutionFields(kind, around), ...datesOf(kind, around, day) }
  return { record: { ...kind.blank, ...begun, ...record }, origins }
}

/** What a form hides is not handed on from one visit to the next. */
const EMPTIED_WHEN_HIDDEN: Readonly<Record<string, readonly string[]>> = {
  noVisitReason: ['noVisitReason', 'noVisitReasonOtherNot'],
  checkDate: ['checkDate'],
  glyHemo: ['glyHemo'],
  sixMinWalkDistance: ['sixMinWalkDistance'],
}

/** Where the form doesn't show them, nobody would see that they are of an earlier day. */
const MEASUREMENTS = ['rate', 'waistline']

/** Who has made a visit, when, and what became of it on its way says nothing about the next one. */
const HISTORY = [
  ...['createUser', 'createDept', 'createTime', 'createName', 'createPer'],
  ...['updateUser', 'updateTime', 'failMsg', 'modStat', 'followupDatePlan'],
]

/** What a visit tells the next one. Additional visits are counted for each quarter of a year. */
export function omitHistory({ record, day }: Earlier, to: string): FormRecord {
  const left = day.slice(0, 4) === to.slice(0, 4) ? HISTORY : [...HISTORY, 'addFollowUpTimes']
  return Object.fromEntries(Object.entries(record).filter(([key]) => !left.includes(key)))
}

/** A new visit begins with what an earlier one says. What every visit measures or asks anew waits for that. */
export function copyEarlierVisit(
  kind: VisitKind,
  around: VisitContext,
  last: Earlier,
  day = today(),
): CarriedOverValues {
  const earlier = { ...last, record: omitHistory(last, day) }
  const { blank, form } = kind
  const hidden = hiddenFields(kind, around)
  const unseen = Object.entries(EMPTIED_WHEN_HIDDEN).flatMap(([key, keys]) =>
    hidden[key] === true ? keys : [],
  )
  const unshown = MEASUREMENTS.filter((key) => !findField(form, key))
  const missed = wasResidentMet(earlier.record) ? [] : ['followupMeth', ...getMissedVisitKeys(earlier.record)]
  const left = [...unseen, ...unshown, ...REFERRAL_KEYS, ...missed]
  const known = Object.entries(earlier.record).filter(
    ([key]) => !left.includes(key) && !findField(form, key)?.field.anew,
  )
  const { record, origins } = carryOver(form, Object.fromEntries(known), earlier.day, day)
  const emptied = Object.keys(earlier.record).map((key) => [key, blank[key] ?? ''])
  const dates = datesOf(kind, around, day)
  // An old finding whose day nobody knows is not of today.
  const undated = findUndatedKeys(form, record).filter((key) => dates[key])
  // One doctor's name never stands beside the number of another.
  const hasDoctor = 'flupDoc' in record || 'flupDocId' in record
  return {
    record: {
      ...blank,
      ...Object.fromEntries(emptied),
      ...(!hasDoctor && makerOf(around)),
      ...dates,
      ...copyListRows(record),
      ...createEmptyTexts(...undated),
      ...(hasDoctor && { flupDoc: doctorName(record.flupDocId, record) }),
      ...getInstitutionFields(kind, around),
    },
    origins: {
      ...origins,
      ...Object.fromEntries(undated.map((key) => [key, { text: '', day: earlier.day }])),
    },
  }
}
