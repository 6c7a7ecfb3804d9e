import {
  createCodedValueMapping,
  doctorMapping,
  type ImportMapping,
  mapToSameKeys,
} from '@/visits/history-import/mapping'

export const generalImportMapping: ImportMapping = {
  ...mapToSameKeys('followupDate', 'visitEffect', 'noVisitReasonOther', 'nextFlupDate', 'photo'),
  ...mapToSameKeys('height', 'weight', 'heartRate', 'waistline', 'dietStatus', 'sleepStatus'),
  followupMeth: createCodedValueMapping('followupMeth', 'sfTypeList'),
  noVisitReason: createCodedValueMapping('noVisitReason', 'sfCauseList'),
  flupDoc: doctorMapping,
  bmi: 'bodyMassIndex',
  bp: ['systolicPressure', 'diastolicPressure'],
  smokeStatus: createCodedValueMapping('smokingStatus', 'smokeStatus'),
  dailySmoke: 'dailySmokNum',
  drinkStatus: 'drinkingStatus',
  dailyDrink: 'drinkDaily',
  // Not imported from other kinds of visits: they store how often a week the resident exercises, which has no code in
  // this list.
  exerciseFreq: createCodedValueMapping('exerciseFrequency', 'exerciseRate'),
  symptoms: createCodedValueMapping('discomfortSymptoms', 'zzList'),
  symptomsOther: 'symptomOther',
  psychAdjst: 'mentalState',
  compliBeh: 'obeyDoctor',
  healthGuide: 'healthGuidance',
  signature: 'residentSigna',
}
