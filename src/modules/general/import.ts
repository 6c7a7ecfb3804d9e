import { codes, doctor, type Places, sameKeys } from '@/visits/history-import/place'

export const generalImport: Places = {
  ...sameKeys('followupDate', 'visitEffect', 'noVisitReasonOther', 'nextFlupDate', 'photo'),
  ...sameKeys('height', 'weight', 'heartRate', 'waistline', 'dietStatus', 'sleepStatus'),
  followupMeth: codes('followupMeth', 'sfTypeList'),
  noVisitReason: codes('noVisitReason', 'sfCauseList'),
  flupDoc: doctor,
  bmi: 'bodyMassIndex',
  bp: ['systolicPressure', 'diastolicPressure'],
  smokeStatus: codes('smokingStatus', 'smokeStatus'),
  dailySmoke: 'dailySmokNum',
  drinkStatus: 'drinkingStatus',
  dailyDrink: 'drinkDaily',
  // Chosen from a list here. Other kinds hold a number, which has no place in that list.
  exerciseFreq: codes('exerciseFrequency', 'exerciseRate'),
  symptoms: codes('discomfortSymptoms', 'zzList'),
  symptomsOther: 'symptomOther',
  psychAdjst: 'mentalState',
  compliBeh: 'obeyDoctor',
  healthGuide: 'healthGuidance',
  signature: 'residentSigna',
}
