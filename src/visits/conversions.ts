/** Converts a visit for one disease into a visit for another. Empty values are omitted. */
import { isEmptyFor } from '@/common/emptiness'
import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { type KeyMapping, mapRecord, type ValueConverter } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { copyRowsWithoutServerIds } from './form/copy-list-rows'
import { findDoctorName } from './history-import/mapping'

const SHARED_KEY_MAPPINGS: readonly KeyMapping[] = [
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
  ['flupDocId', 'flupDoc', findDoctorName],
  'specPopClass',
]

/** Not copied into COPD visits, which have other keys for referrals and would hide these. */
const REFERRAL_MAPPINGS: readonly KeyMapping[] = ['reasonRef', 'refHosp']

/** Keys of the same value: in hypertension visits, and in diabetes and COPD visits. */
const HYPERTENSION_KEY_PAIRS: readonly (readonly [hypertension: string, others: string])[] = [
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
  // Diabetes and COPD visits hold the duration under both keys. Their forms show `currentExeMin`, so it comes after the
  // shared keys and wins.
  ['exerDura', 'currentExeMin'],
  ['targetTrainTimesWeek', 'targtMovTimes'],
  ['targetTrainMinute', 'targtMovMin'],
  ['psychFeat', 'psychAdjst'],
]

/** Used for codes that the option lists can't translate. */
const REACTION_CODES_IN_HYPERTENSION_VISITS: Record<string, string> = { 2: 'y', 1: 'n' }
const REACTION_CODES_IN_OTHER_VISITS: Record<string, string> = { y: '2', n: '1', 1: '2', 2: '1' }

const toHypertensionVisitReactionCode: ValueConverter = (code) =>
  translateCodes(code, partten.sfBBadList, partten.sfBadList) ||
  (REACTION_CODES_IN_HYPERTENSION_VISITS[String(code)] ?? code)

const toOtherVisitReactionCode: ValueConverter = (code) =>
  translateCodes(code, partten.sfBadList, partten.sfBBadList) ||
  (REACTION_CODES_IN_OTHER_VISITS[String(code)] ?? code)

/** Copies the description together with the code, even if it is empty. */
const getAdverseReactionDescription: ValueConverter = (_, { advDrugReacDescr }) => advDrugReacDescr

const TO_HYPERTENSION_VISIT_MAPPINGS: readonly KeyMapping[] = [
  ...SHARED_KEY_MAPPINGS,
  ...REFERRAL_MAPPINGS,
  ...HYPERTENSION_KEY_PAIRS.map(([hypertension, others]): KeyMapping => [others, hypertension]),
  ['adverseReactions', 'advDrugReac', toHypertensionVisitReactionCode],
  ['adverseReactions', 'advDrugReacDescr', getAdverseReactionDescription],
]

const FROM_HYPERTENSION_VISIT_MAPPINGS: readonly KeyMapping[] = [
  ...SHARED_KEY_MAPPINGS,
  ...HYPERTENSION_KEY_PAIRS,
  ['advDrugReac', 'adverseReactions', toOtherVisitReactionCode],
]

interface ConversionSettings {
  /** Copies the drugs only if this is true. */
  syncDrugstat?: unknown
}

const createVisitConverter =
  (mappings: readonly KeyMapping[], drugListKey: string, newDrugListKey: string) =>
  (record: FormRecord, { syncDrugstat }: ConversionSettings): FormRecord =>
    mapRecord(
      record,
      syncDrugstat === true
        ? [...mappings, [drugListKey, newDrugListKey, copyRowsWithoutServerIds]]
        : mappings,
      {
        isEmpty: isEmptyFor.conversion,
      },
    )

const HYPERTENSION_DRUG_LIST_KEY = 'hyptensFollowUpCurdrugstatList'
const DIABETES_DRUG_LIST_KEY = 'diabatesFollowUpCurdrugstatList'
const COPD_DRUG_LIST_KEY = 'copdFollowUpCurdrugstatList'

export const DmToHbp = createVisitConverter(
  TO_HYPERTENSION_VISIT_MAPPINGS,
  DIABETES_DRUG_LIST_KEY,
  HYPERTENSION_DRUG_LIST_KEY,
)
export const HbpToDm = createVisitConverter(
  [
    ...FROM_HYPERTENSION_VISIT_MAPPINGS,
    ...REFERRAL_MAPPINGS,
    ['advDrugReac', 'advDrugReacDescr', getAdverseReactionDescription],
  ],
  HYPERTENSION_DRUG_LIST_KEY,
  DIABETES_DRUG_LIST_KEY,
)
export const HbpToCopd = createVisitConverter(
  FROM_HYPERTENSION_VISIT_MAPPINGS,
  HYPERTENSION_DRUG_LIST_KEY,
  COPD_DRUG_LIST_KEY,
)

/**
 * Creates a converter between diabetes and COPD. Going via hypertension drops the values of fields that only one of them
 * has.
 */
const createVisitConverterViaHypertension =
  (convertFromHypertension: typeof HbpToDm) =>
  (record: FormRecord, settings: ConversionSettings): FormRecord =>
    convertFromHypertension(DmToHbp(record, settings), settings)

export const CopdToDm = createVisitConverterViaHypertension(HbpToDm)
export const DmToCopd = createVisitConverterViaHypertension(HbpToCopd)
