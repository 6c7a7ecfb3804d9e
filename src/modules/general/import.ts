import {
  doctorMapping,
  type ImportMapping,
  mapCodedValue,
  mapToSameKeys,
} from '@/visits/history-import/mapping'

export const generalImportMapping: ImportMapping = {
  ...mapToSameKeys('followupDate', 'visitEffect', 'noVisitReasonOther', 'nextFlupDate', 'photo'),
  ...mapToSameKeys('height', 'weight', 'heartRate', 'waistline', 'dietStatus', 'sleepStatus'),
  followupMeth: mapCodedValue('followupMeth', 'sfTypeList'),
  noVisitReason: mapCodedValue('noVisitReason', 'sfCauseList'),
  flupDoc: doctorMapping,
  bmi: 'bodyMassIndex',
  bp: ['systolicPressure', 'diastolicPressure'],
  smokeStatus: mapCodedValue('smokingStatus', 'smokeStatus'),
  dailySmoke: 'dailySmokNum',
  drinkStatus: 'drinkingStatus',
  dailyDrink: 'drinkDaily',
  // Not imported from other kinds of visits: they store how often a week the resident exercises, which has no code in
  // this list.
  exerciseFreq: mapCodedValue('exerciseFrequency', 'exerciseRate'),
  symptoms: mapCodedValue('discomfortSymptoms', 'zzList'),
  symptomsOther: 'symptomOther',
  psychAdjst: 'mentalState',
  compliBeh: 'obeyDoctor',
  healthGuide: 'healthGuidance',
  signature: 'residentSigna',
}
