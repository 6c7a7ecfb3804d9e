/**
 * Turns a visit for one disease into a visit for another. The result holds only what the visit had, under the keys
 * of the other kind, ready to be laid over its record.
 */
import { isEmptyFor } from '@/common/emptiness'
import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { type KeyMapping, mapRecord, type ValueConverter } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { copyMedicationRows } from './form/medication/copied-rows'
import { doctorName } from './history-import/place'

const SAME_KEYS: readonly KeyMapping[] = [
  'residentName',
  'certNumId',
  'followupDate',
  'followupMeth',
  'visitEffect',
  'noVisitReason',
  'height',
  'dailySmokingNum',
  'exerDura',
  'compliBeh',
  'treatment',
  'medicCompli',
  'medicineNot',
  'medicineOtherNot',
  'flupDoc',
  'flupDocId',
  ['flupDocId', 'flupDoc', doctorName],
  'specPopClass',
]

/** Forms for COPD ask for it under other keys, and would hide these. */
const REFERRAL: readonly KeyMapping[] = ['reasonRef', 'refHosp']

/** Diabetes and COPD share their keys. */
const PAIRS: readonly (readonly [hypertension: string, others: string])[] = [
  ['systolicPress', 'bloodPressure'],
  ['diastolicPress', 'bloodPressureTwo'],
  ['bodyMassIndex', 'currentBodMasIndx'],
  ['targetBmi', 'targtBodMasIndx'],
  ['weight', 'currentWeight'],
  ['targetWeight', 'targtWeight'],
  ['targetSmokeCount', 'targtDailySmok'],
  ['dailySmk', 'currentDailyClclCon'],
  ['targetDrinkCount', 'targtDailyAlclCon'],
  ['motionFrequency', 'exerTimes'],
  // The others have a second key for the duration. Their forms show this one, so it comes last and wins.
  ['exerDura', 'currentExeMin'],
  ['targetTrainTimesWeek', 'targtMovTimes'],
  ['targetTrainMinute', 'targtMovMin'],
  ['psychFeat', 'psychAdjst'],
]

/** The lists of adverse reactions say the same in different codes; these are for codes that no list has. */
const TO_Y_N: Record<string, string> = { 2: 'y', 1: 'n' }
const FROM_Y_N: Record<string, string> = { y: '2', n: '1', 1: '2', 2: '1' }

const toHypertensionReaction: ValueConverter = (code) =>
  translateCodes(code, partten.sfBBadList, partten.sfBadList) || (TO_Y_N[String(code)] ?? code)

const fromHypertensionReaction: ValueConverter = (code) =>
  translateCodes(code, partten.sfBadList, partten.sfBBadList) || (FROM_Y_N[String(code)] ?? code)

/** The words beside the code go with it, also when there are none. COPD has a list of its own. */
const reactionText: ValueConverter = (_, { advDrugReacDescr }) => advDrugReacDescr

const TO_HYPERTENSION: readonly KeyMapping[] = [
  ...SAME_KEYS,
  ...REFERRAL,
  ...PAIRS.map(([hypertension, others]): KeyMapping => [others, hypertension]),
  ['adverseReactions', 'advDrugReac', toHypertensionReaction],
  ['adverseReactions', 'advDrugReacDescr', reactionText],
]

const FROM_HYPERTENSION: readonly KeyMapping[] = [
  ...SAME_KEYS,
  ...PAIRS,
  ['advDrugReac', 'adverseReactions', fromHypertensionReaction],
]

interface Settings {
  /** Drugs go along only when this is true. */
  syncDrugstat?: unknown
}

const conversion =
  (rows: readonly KeyMapping[], drugs: string, newDrugs: string) =>
  (record: FormRecord, { syncDrugstat }: Settings): FormRecord =>
    mapRecord(record, syncDrugstat === true ? [...rows, [drugs, newDrugs, copyMedicationRows]] : rows, {
      isEmpty: isEmptyFor.conversion,
    })

const HYPERTENSION_DRUGS = 'hyptensFollowUpCurdrugstatList'
const DIABETES_DRUGS = 'diabatesFollowUpCurdrugstatList'
const COPD_DRUGS = 'copdFollowUpCurdrugstatList'

export const DmToHbp = conversion(TO_HYPERTENSION, DIABETES_DRUGS, HYPERTENSION_DRUGS)
export const HbpToDm = conversion(
  [...FROM_HYPERTENSION, ...REFERRAL, ['advDrugReac', 'advDrugReacDescr', reactionText]],
  HYPERTENSION_DRUGS,
  DIABETES_DRUGS,
)
export const HbpToCopd = conversion(FROM_HYPERTENSION, HYPERTENSION_DRUGS, COPD_DRUGS)

/** Diabetes and COPD share their keys, but not all of what they ask. */
const throughHypertension =
  (convert: typeof HbpToDm) =>
  (record: FormRecord, settings: Settings): FormRecord =>
    convert(DmToHbp(record, settings), settings)

export const CopdToDm = throughHypertension(HbpToDm)
export const DmToCopd = throughHypertension(HbpToCopd)
