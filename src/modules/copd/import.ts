import { codes, doctor, type Place, type Places, sameKeys } from '@/visits/history-import/place'
import {
  complicationsList,
  drugChangeReasonList,
  MEASURED,
  NOT_MEASURED,
  respiratoryDrugSideEffectsList,
  smokingStatusList,
} from './options'

const NOT_APPLICABLE = '不适用'

/** A measurement and, before it, the choice whether it applies. */
const measured = (choice: string, key: string): Place => ({
  keys: [key],
  beside: { [choice]: (value) => (value === NOT_APPLICABLE ? NOT_MEASURED : MEASURED) },
})

export const copdImport: Places = {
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
