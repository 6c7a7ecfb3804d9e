import { isEmptyFor } from '@/common/emptiness'
import { type MapRow, mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { codes, doctor, type Place, type Places, sameKeys } from '@/visits/history-import/place'
import type { ImportSource } from '@/visits/import-sources'
import {
  comorbidityList,
  complicationsList,
  drugChangeReasonList,
  respiratoryDrugSideEffectsList,
  smokingStatusList,
  symptomsList,
  visitEvaluateList,
  visitWayList,
} from './options'

const NOT_APPLICABLE = '不适用'

/** A measurement and, before it, the choice whether it applies. */
const measured = (choice: string, key: string): Place => ({
  keys: [key],
  beside: { [choice]: (value) => (value === NOT_APPLICABLE ? '1' : '2') },
})

const visit: Places = {
  ...sameKeys('followupDate', 'visitEffect', 'nextFlupDate', 'photo', 'height', 'kczg', 'wzsz', 'other'),
  ...sameKeys('eosinophils', 'fev1', 'fev1Fvc', 'treatmentOther', 'medicCompli'),
  ...sameKeys('riskLevel', 'psychAdjst', 'compliBeh', 'dietaryList'),
  followupMeth: codes('followupMeth', 'sfTypeList'),
  noVisitReason: codes('noVisitReason', 'sfCauseList'),
  noVisitReasonOther: 'noVisitReasonOtherNot',
  flupDoc: doctor,
  weight: 'currentWeight',
  bmi: 'currentBodMasIndx',
  targetWeight: 'targtWeight',
  targetBmi: 'targtBodMasIndx',
  bp: ['bloodPressure', 'bloodPressureTwo'],
  heartRate: measured('heartRate', 'heartRateText'),
  spo2: measured('sp', 'spText'),
  temperature: measured('temperature', 'temperatureText'),
  respiratoryRate: 'respiratoryFrequency',
  smokeStatus: codes('whetherSmoke', smokingStatusList),
  dailySmoke: 'smokeCount',
  symptoms: codes('copdSymptoms', 'tnBzList'),
  symptomsOther: 'copdSymptomsOther',
  comorbidity: codes('adSymptoms', complicationsList),
  fvc: 'fvc1',
  fev1Pred: 'fev1Yjz',
  pefPred: 'pefYjz',
  lungTestDate: 'drctDate',
  lungTestResult: 'drctJg',
  drugList: 'copdFollowUpCurdrugstatList',
  medicineNot: codes('ywbgyy', drugChangeReasonList),
  medicineOtherNot: 'ywbgyy_other',
  advDrugReac: codes('hxyyblfy', respiratoryDrugSideEffectsList),
  advDrugReacDescr: 'hxyyblfy_other',
  followupClass: codes('followupClass', 'sfTTypeList'),
  reasonRef: 'referralReason',
  refInstDepar: 'referralOffice',
  referralWay: 'reasonWay',
  signature: 'residentSignaImg',
}

/** A drug in the rows of most visits, and in those of the active one. */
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

const activeVisit: Places = {
  ...sameKeys('noVisitReason', 'heartRate', 'kczg', 'wzsz'),
  followupDate: 'visitDate',
  followupMeth: codes('visitWay', visitWayList),
  nextFlupDate: 'nextDate',
  flupDoc: 'visitDoctor',
  spo2: 'sp',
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

const screening: Places = sameKeys('height', 'weight', 'bmi')

export const copdImport: ImportSource = { places: visit }
export const copdActiveImport: ImportSource = { places: activeVisit }
export const copdScreeningImport: ImportSource = { places: screening }
