import { isEmptyFor } from '@/common/emptiness'
import { type KeyMapping, mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import {
  doctorMapping,
  type ImportMapping,
  mapCodedValue,
  mapToSameKeys,
} from '@/visits/history-import/place'
import {
  comorbidityList,
  NOT_APPLICABLE,
  symptomsList,
  visitEvaluateList,
  visitWayList,
  YES,
} from './options'

/** A drug in the rows of most visits, and in those of this one. */
const DRUG_KEYS = [
  ['drugName', 'drugNames'],
  ['drugFreq', 'everyDayTime'],
  ['singleDose', 'oneDosage'],
  ['unit', 'medicineUnit'],
] as const

const mapDrugs = (keys: readonly KeyMapping[]) => (rows: unknown) =>
  Array.isArray(rows)
    ? rows.map((row: FormRecord) => mapRecord(row, keys, { isEmpty: isEmptyFor.conversion }))
    : undefined

/** Other kinds have no words for a value that can't be measured. */
const applicable = (value: unknown) => (value === NOT_APPLICABLE ? undefined : value)

export const copdActiveImport: ImportMapping = {
  ...mapToSameKeys('followupDate', 'nextFlupDate', 'kczg', 'wzsz'),
  followupMeth: mapCodedValue('visitWay', visitWayList),
  noVisitReason: { keys: ['noVisitReason'], beside: { isLost: () => YES } },
  flupDoc: doctorMapping,
  heartRate: { keys: ['heartRate'], read: applicable },
  spo2: { keys: ['sp'], read: applicable },
  symptoms: mapCodedValue('symptoms', symptomsList),
  symptomsOther: 'symptomsDesc',
  comorbidity: mapCodedValue('adSymptoms', comorbidityList),
  drugList: {
    keys: ['copdDrugList'],
    read: mapDrugs(DRUG_KEYS.map(([common, own]) => [own, common])),
    write: mapDrugs(DRUG_KEYS),
  },
  followupClass: mapCodedValue('visitEvaluate', visitEvaluateList),
}
