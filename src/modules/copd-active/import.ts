import { isEmptyFor } from '@/common/emptiness'
import { type MapRow, mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { codes, doctor, type Places, sameKeys } from '@/visits/history-import/place'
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

const mapDrugs = (keys: readonly MapRow[]) => (rows: unknown) =>
  Array.isArray(rows)
    ? rows.map((row: FormRecord) => mapRecord(row, keys, { isEmpty: isEmptyFor.conversion }))
    : undefined

/** Other kinds have no words for a value that can't be measured. */
const applicable = (value: unknown) => (value === NOT_APPLICABLE ? undefined : value)

export const copdActiveImport: Places = {
  ...sameKeys('followupDate', 'nextFlupDate', 'kczg', 'wzsz'),
  followupMeth: codes('visitWay', visitWayList),
  noVisitReason: { keys: ['noVisitReason'], beside: { isLost: () => YES } },
  flupDoc: doctor,
  heartRate: { keys: ['heartRate'], read: applicable },
  spo2: { keys: ['sp'], read: applicable },
  symptoms: codes('symptoms', symptomsList),
  symptomsOther: 'symptomsDesc',
  comorbidity: codes('adSymptoms', comorbidityList),
  drugList: {
    keys: ['copdDrugList'],
    read: mapDrugs(DRUG_KEYS.map(([common, own]) => [own, common])),
    write: mapDrugs(DRUG_KEYS),
  },
  followupClass: codes('visitEvaluate', visitEvaluateList),
}
