/*
 * Translates values between active COPD visits and the keys that kinds of visits have in common.
 * Each entry of the mapping names a common key and the form's keys for it, with conversions where
 * the values differ. Coded values are matched through the option lists, and drug rows are renamed
 * key by key in both directions.
 */
import { isEmptyFor } from '@/common/emptiness'
import { type KeyMapping, mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import {
  createCodedValueMapping,
  doctorMapping,
  type ImportMapping,
  mapToSameKeys,
} from '@/visits/history-import/mapping'
import {
  comorbidityList,
  NOT_APPLICABLE_TEXT,
  symptomsList,
  visitEvaluateList,
  visitWayList,
  YES_CODE,
} from './options'

/** The keys of a drug: in most kinds of visits, and in active COPD visits. */
const DRUG_KEY_PAIRS = [
  ['drugName', 'drugNames'],
  ['drugFreq', 'everyDayTime'],
  ['singleDose', 'oneDosage'],
  ['unit', 'medicineUnit'],
] as const

/**
 * The order within each pair sets the direction, from the first key to the second. An empty list
 * stays a list, but anything that isn't an array gives undefined.
 */
const createDrugConverter = (keys: readonly KeyMapping[]) => (rows: unknown) =>
  Array.isArray(rows)
    ? rows.map((row: FormRecord) => mapRecord(row, keys, { isEmpty: isEmptyFor.conversion }))
    : undefined

/** Most other kinds of visits can't store that a value wasn't measurable. */
const omitNotApplicable = (value: unknown) => (value === NOT_APPLICABLE_TEXT ? undefined : value)

/**
 * `read` takes values out of an active visit and `write` puts them into one, hence the swapped
 * drug pairs: reading turns `drugNames` into `drugName`. A reason for a missed visit also sets
 * `isLost` to "yes", since the reason is shown only then.
 */
export const copdActiveImportMapping: ImportMapping = {
  ...mapToSameKeys('followupDate', 'nextFlupDate', 'kczg', 'wzsz'),
  followupMeth: createCodedValueMapping('visitWay', visitWayList),
  noVisitReason: { keys: ['noVisitReason'], beside: { isLost: () => YES_CODE } },
  flupDoc: doctorMapping,
  heartRate: { keys: ['heartRate'], read: omitNotApplicable },
  spo2: { keys: ['sp'], read: omitNotApplicable },
  symptoms: createCodedValueMapping('symptoms', symptomsList),
  symptomsOther: 'symptomsDesc',
  comorbidity: createCodedValueMapping('adSymptoms', comorbidityList),
  drugList: {
    keys: ['copdDrugList'],
    read: createDrugConverter(DRUG_KEY_PAIRS.map(([commonKey, activeKey]) => [activeKey, commonKey])),
    write: createDrugConverter(DRUG_KEY_PAIRS),
  },
  followupClass: createCodedValueMapping('visitEvaluate', visitEvaluateList),
}
