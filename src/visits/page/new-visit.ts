/** Creates new visits: blank, or with the values of an earlier one. */
import { today } from '@/common/dates'
import { toText } from '@/common/values'
import type { ContractStamp, SetOptions, UserInfo } from '@/config/types'
import { type CarriedOverValues, findMissingDateKeys, getCarriedOverValues } from '@/forms/carry-over'
import { getSettingByPath } from '@/forms/conditions'
import { type FormRecord, findField } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'
import { getMissedVisitReasonKeys, REFERRAL_KEYS, wasResidentMet } from '../form/codes'
import { copyListRows } from '../form/copy-list-rows'
import { getUsualNextVisitDate } from '../form/dates'
import { findDoctorName } from '../history-import/mapping'
import type { VisitKind } from '../kind'

export interface VisitContext {
  settings: SetOptions
  signBookData: ContractStamp
  userInfo: UserInfo
}

export interface EarlierVisit {
  record: FormRecord
  day: string
}

const getHiddenFields = ({ form }: VisitKind, { settings }: VisitContext) =>
  (getSettingByPath(settings, form.hiddenFields ?? '') ?? {}) as Record<string, unknown>

/** Returns the doctor's institution, for kinds of visits that store it. */
export const getInstitutionFields = (
  { storesInstitution }: VisitKind,
  { signBookData }: VisitContext,
): FormRecord => (storesInstitution ? { visitUnit: toText(signBookData.hosNameCode) } : {})

function createVisitDates(kind: VisitKind, context: VisitContext, followupDate: string): FormRecord {
  if (kind.unscheduled) return { followupDate, nextFlupDate: '' }
  const dates = { followupDate, nextFlupDate: getUsualNextVisitDate(followupDate) }
  if (!findField(kind.form, 'checkDate') && !('checkDate' in kind.blank)) return dates
  return { ...dates, checkDate: getHiddenFields(kind, context).checkDate === true ? '' : followupDate }
}

function getDoctorFields({ userInfo }: VisitContext): FormRecord {
  const { name, doctorNo } = userInfo.doctorInfo ?? {}
  return { flupDoc: toText(name), flupDocId: toText(doctorNo) }
}

/** Creates a visit for a resident without earlier visits. */
export function createBlankVisit(
  kind: VisitKind,
  context: VisitContext,
  { record, origins }: CarriedOverValues,
  day = today(),
): CarriedOverValues {
  const initialValues = {
    ...getDoctorFields(context),
    ...getInstitutionFields(kind, context),
    ...createVisitDates(kind, context, day),
  }
  return { record: { ...kind.blank, ...initialValues, ...record }, origins }
}

/** Keys that aren't copied from an earlier visit if a setting hides their field. */
const KEYS_EMPTIED_WHEN_HIDDEN: Readonly<Record<string, readonly string[]>> = {
  noVisitReason: ['noVisitReason', 'noVisitReasonOtherNot'],
  checkDate: ['checkDate'],
  glyHemo: ['glyHemo'],
  sixMinWalkDistance: ['sixMinWalkDistance'],
}

/**
 * Keys that are copied only if the form has a field for them. Otherwise the doctor couldn't see that the values are old.
 */
const OPTIONAL_MEASUREMENT_KEYS = ['rate', 'waistline']

/** Keys that describe how a visit was created, changed and uploaded. */
const EDIT_HISTORY_KEYS = [
  ...['createUser', 'createDept', 'createTime', 'createName', 'createPer'],
  ...['updateUser', 'updateTime', 'failMsg', 'modStat', 'followupDatePlan'],
]

/**
 * Omits data that concerns only the earlier visit. The number of additional visits per quarter is kept within the same
 * year.
 */
export function omitEditHistory({ record, day }: EarlierVisit, newDay: string): FormRecord {
  const omittedKeys =
    day.slice(0, 4) === newDay.slice(0, 4) ? EDIT_HISTORY_KEYS : [...EDIT_HISTORY_KEYS, 'addFollowUpTimes']
  return Object.fromEntries(Object.entries(record).filter(([key]) => !omittedKeys.includes(key)))
}

/** Creates a visit with the values of an earlier one, except for those that each visit measures or asks anew. */
export function copyEarlierVisit(
  kind: VisitKind,
  context: VisitContext,
  lastVisit: EarlierVisit,
  day = today(),
): CarriedOverValues {
  const visitWithoutEditHistory = { ...lastVisit, record: omitEditHistory(lastVisit, day) }
  const { blank, form } = kind
  const hiddenFields = getHiddenFields(kind, context)
  const hiddenKeys = Object.entries(KEYS_EMPTIED_WHEN_HIDDEN).flatMap(([key, keys]) =>
    hiddenFields[key] === true ? keys : [],
  )
  const keysWithoutField = OPTIONAL_MEASUREMENT_KEYS.filter((key) => !findField(form, key))
  const keysAboutMissedVisit = wasResidentMet(visitWithoutEditHistory.record)
    ? []
    : ['followupMeth', ...getMissedVisitReasonKeys(visitWithoutEditHistory.record)]
  const omittedKeys = [...hiddenKeys, ...keysWithoutField, ...REFERRAL_KEYS, ...keysAboutMissedVisit]
  const keptEntries = Object.entries(visitWithoutEditHistory.record).filter(
    ([key]) => !omittedKeys.includes(key) && !findField(form, key)?.field.anew,
  )
  const { record, origins } = getCarriedOverValues(
    form,
    Object.fromEntries(keptEntries),
    visitWithoutEditHistory.day,
    day,
  )
  const blankEntries = Object.keys(visitWithoutEditHistory.record).map((key) => [key, blank[key] ?? ''])
  const dates = createVisitDates(kind, context, day)
  // The date of an undated finding stays empty, because today's date would be wrong.
  const missingDateKeys = findMissingDateKeys(form, record).filter((key) => dates[key])
  // The doctor's name and number must belong together.
  const hasDoctor = 'flupDoc' in record || 'flupDocId' in record
  return {
    record: {
      ...blank,
      ...Object.fromEntries(blankEntries),
      ...(!hasDoctor && getDoctorFields(context)),
      ...dates,
      ...copyListRows(record),
      ...createEmptyTexts(...missingDateKeys),
      ...(hasDoctor && { flupDoc: findDoctorName(record.flupDocId, record) }),
      ...getInstitutionFields(kind, context),
    },
    origins: {
      ...origins,
      ...Object.fromEntries(
        missingDateKeys.map((key) => [key, { text: '', day: visitWithoutEditHistory.day }]),
      ),
    },
  }
}
