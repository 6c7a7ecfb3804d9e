/*
 * Describes how a visit from an imported history is translated into the keys and codes of the COPD
 * form. Plain values are only renamed, while coded ones are matched against an option list or a
 * named dictionary. Measurements fill two keys at once.
 */
import {
  createCodedValueMapping,
  doctorMapping,
  type ImportMapping,
  mapToSameKeys,
  type SharedValueMapping,
} from '@/visits/history-import/mapping'
import {
  complicationsList,
  drugChangeReasonList,
  MEASURED_CODE,
  NOT_MEASURED_CODE,
  respiratoryDrugSideEffectsList,
  smokingStatusList,
} from './options'

/**
 * The comparison is exact. A heart rate of '不适用' selects NOT_MEASURED_CODE, while '72' selects
 * MEASURED_CODE in heartRate and goes to heartRateText.
 */
const NOT_APPLICABLE_TEXT = '不适用'

/** Maps a measured value, and the choice whether it was measured. */
const mapMeasurement = (choiceKey: string, valueKey: string): SharedValueMapping => ({
  keys: [valueKey],
  beside: { [choiceKey]: (value) => (value === NOT_APPLICABLE_TEXT ? NOT_MEASURED_CODE : MEASURED_CODE) },
})

/**
 * Imported names stand on the left, form keys on the right. A name that exists on both sides
 * needn't mean the same key: medicineNot fills ywbgyy here. `bp` is the one entry that lists two
 * keys directly, for the two pressures. Local option lists are passed as values, server
 * dictionaries by name.
 */
export const copdImportMapping: ImportMapping = {
  ...mapToSameKeys('followupDate', 'visitEffect', 'nextFlupDate', 'photo', 'height', 'kczg', 'wzsz', 'other'),
  ...mapToSameKeys('eosinophils', 'fev1', 'fev1Fvc', 'treatmentOther', 'medicCompli'),
  ...mapToSameKeys('riskLevel', 'psychAdjst', 'compliBeh', 'dietaryList'),
  followupMeth: createCodedValueMapping('followupMeth', 'sfTypeList'),
  noVisitReason: createCodedValueMapping('noVisitReason', 'sfCauseList'),
  noVisitReasonOther: 'noVisitReasonOtherNot',
  flupDoc: doctorMapping,
  weight: 'currentWeight',
  bmi: 'currentBodMasIndx',
  targetWeight: 'targtWeight',
  targetBmi: 'targtBodMasIndx',
  bp: ['bloodPressure', 'bloodPressureTwo'],
  heartRate: mapMeasurement('heartRate', 'heartRateText'),
  spo2: mapMeasurement('sp', 'spText'),
  temperature: mapMeasurement('temperature', 'temperatureText'),
  respiratoryRate: 'respiratoryFrequency',
  smokeStatus: createCodedValueMapping('whetherSmoke', smokingStatusList),
  dailySmoke: 'smokeCount',
  symptoms: createCodedValueMapping('copdSymptoms', 'tnBzList'),
  symptomsOther: 'copdSymptomsOther',
  comorbidity: createCodedValueMapping('adSymptoms', complicationsList),
  fvc: 'fvc1',
  fev1Pred: 'fev1Yjz',
  pefPred: 'pefYjz',
  lungTestDate: 'drctDate',
  lungTestResult: 'drctJg',
  drugList: 'copdFollowUpCurdrugstatList',
  medicineNot: createCodedValueMapping('ywbgyy', drugChangeReasonList),
  medicineOtherNot: 'ywbgyy_other',
  advDrugReac: createCodedValueMapping('hxyyblfy', respiratoryDrugSideEffectsList),
  advDrugReacDescr: 'hxyyblfy_other',
  followupClass: createCodedValueMapping('followupClass', 'sfTTypeList'),
  reasonRef: 'referralReason',
  refInstDepar: 'referralOffice',
  referralWay: 'reasonWay',
  signature: 'residentSignaImg',
}
