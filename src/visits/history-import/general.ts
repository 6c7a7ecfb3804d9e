/*
 * Maps the field names that the kinds of visits share to the keys of a general visit, for imports
 * in either direction. Fields with coded answers also name their option list.
 */
import { codes, doctor, type Places, sameKeys } from './place'

/**
 * Keep systolic before diastolic in bp, because convertValue pairs the parts of two lists by
 * position.
 */
export const general: Places = {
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
  // A choice; other kinds count times a week.
  exerciseFreq: codes('exerciseFrequency', 'exerciseRate'),
  symptoms: codes('discomfortSymptoms', 'zzList'),
  symptomsOther: 'symptomOther',
  psychAdjst: 'mentalState',
  compliBeh: 'obeyDoctor',
  healthGuide: 'healthGuidance',
  signature: 'residentSigna',
}
