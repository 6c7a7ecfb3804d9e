/** What a new visit begins with: nothing but who and when, or what the last one says of the resident. */
import { today } from '@/common/dates'
import { text } from '@/common/values'
import type { SetOptions, SignBookData, UserInfo } from '@/config/types'
import { settingAt } from '@/forms/conditions'
import { type Carried, carryOver, undatedIn } from '@/forms/natures'
import { type FormRecord, fieldWith } from '@/forms/types'
import { texts } from '@/records/blank'
import { hasTakenPlace, REFERRAL, whyMissed } from '../form/codes'
import { usualNextDate } from '../form/dates'
import { withNewRows } from '../form/medication/copied-rows'
import { doctorName } from '../history-import/place'
import type { VisitKind } from '../kind'

export interface Surroundings {
  settings: SetOptions
  signBookData: SignBookData
  userInfo: UserInfo
}

/** What a visit says, and the day on which it was true. */
export interface Earlier {
  record: FormRecord
  day: string
}

const hiddenFields = ({ form }: VisitKind, { settings }: Surroundings) =>
  (settingAt(settings, form.hiddenFields ?? '') ?? {}) as Record<string, unknown>

/** The institution at which it is recorded, for kinds that note it. */
export const unitOf = ({ notesUnit }: VisitKind, { signBookData }: Surroundings): FormRecord =>
  notesUnit ? { visitUnit: text(signBookData.hosNameCode) } : {}

function datesOf(kind: VisitKind, around: Surroundings, followupDate: string): FormRecord {
  if (kind.unscheduled) return { followupDate, nextFlupDate: '' }
  const dates = { followupDate, nextFlupDate: usualNextDate(followupDate) }
  if (!fieldWith(kind.form, 'checkDate') && !('checkDate' in kind.blank)) return dates
  return { ...dates, checkDate: hiddenFields(kind, around).checkDate === true ? '' : followupDate }
}

function makerOf({ userInfo }: Surroundings): FormRecord {
  const { name, doctorNo } = userInfo.doctorInfo ?? {}
  return { flupDoc: text(name), flupDocId: text(doctorNo) }
}

/** Of somebody without earlier visits. */
export function firstVisit(
  kind: VisitKind,
  around: Surroundings,
  { record, origins }: Carried,
  day = today(),
): Carried {
  const begun = { ...makerOf(around), ...unitOf(kind, around), ...datesOf(kind, around, day) }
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
export function withoutHistory({ record, day }: Earlier, to: string): FormRecord {
  const left = day.slice(0, 4) === to.slice(0, 4) ? HISTORY : [...HISTORY, 'addFollowUpTimes']
  return Object.fromEntries(Object.entries(record).filter(([key]) => !left.includes(key)))
}

/** A new visit begins with what an earlier one says. What every visit measures or asks anew waits for that. */
export function copyOf(kind: VisitKind, around: Surroundings, last: Earlier, day = today()): Carried {
  const earlier = { ...last, record: withoutHistory(last, day) }
  const { blank, form } = kind
  const hidden = hiddenFields(kind, around)
  const unseen = Object.entries(EMPTIED_WHEN_HIDDEN).flatMap(([key, keys]) =>
    hidden[key] === true ? keys : [],
  )
  const unshown = MEASUREMENTS.filter((key) => !fieldWith(form, key))
  const missed = hasTakenPlace(earlier.record) ? [] : ['followupMeth', ...whyMissed(earlier.record)]
  const left = [...unseen, ...unshown, ...REFERRAL, ...missed]
  const known = Object.entries(earlier.record).filter(
    ([key]) => !left.includes(key) && !fieldWith(form, key)?.field.anew,
  )
  const { record, origins } = carryOver(form, Object.fromEntries(known), earlier.day, day)
  const emptied = Object.keys(earlier.record).map((key) => [key, blank[key] ?? ''])
  const dates = datesOf(kind, around, day)
  // An old finding whose day nobody knows is not of today.
  const undated = undatedIn(form, record).filter((key) => dates[key])
  // One doctor's name never stands beside the number of another.
  const hasDoctor = 'flupDoc' in record || 'flupDocId' in record
  return {
    record: {
      ...blank,
      ...Object.fromEntries(emptied),
      ...(!hasDoctor && makerOf(around)),
      ...dates,
      ...withNewRows(record),
      ...texts(...undated),
      ...(hasDoctor && { flupDoc: doctorName(record.flupDocId, record) }),
      ...unitOf(kind, around),
    },
    origins: {
      ...origins,
      ...Object.fromEntries(undated.map((key) => [key, { text: '', day: earlier.day }])),
    },
  }
}
