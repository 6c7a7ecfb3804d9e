/** The follow-up of a resident without a chronic disease, as it is stored. */
import { createEmptyTexts } from '@/records/blank'

/** What makes a visit complete. */
export const generalCompletenessKeys = [
  'residentName',
  'certNumId',
  'followupDate',
  'followupMeth',
  'visitEffect',
  'systolicPressure',
  'diastolicPressure',
  'heartRate',
  'height',
  'weight',
  'smokingStatus',
  'drinkingStatus',
  'exerciseFrequency',
  'dietStatus',
  'sleepStatus',
  'mentalState',
  'obeyDoctor',
  'discomfortSymptoms',
  'nextFlupDate',
  'flupDocId',
]

/** A blank visit. */
export const blankGeneralVisit = {
  ...createEmptyTexts('residentName', 'certNumId', 'compeleteRate', 'followupDate', 'followupMeth'),
  ...createEmptyTexts('visitEffect', 'noVisitReason', 'noVisitReasonOther'),
  ...createEmptyTexts('systolicPressure', 'diastolicPressure', 'heartRate'),
  ...createEmptyTexts('height', 'weight', 'waistline', 'bodyMassIndex'),
  ...createEmptyTexts('smokingStatus', 'dailySmokNum', 'drinkingStatus', 'drinkDaily', 'exerciseFrequency'),
  ...createEmptyTexts('dietStatus', 'sleepStatus', 'mentalState', 'obeyDoctor'),
  ...createEmptyTexts('discomfortSymptoms', 'symptomOther', 'healthGuidance', 'healthGuidanceOther'),
  ...createEmptyTexts('flupDoc', 'flupDocId', 'nextFlupDate', 'photo', 'residentSigna', 'divisionId'),
}
