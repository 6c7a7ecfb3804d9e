/** The follow-up of a resident without a chronic disease, as it is stored. */
import { texts } from '@/records/blank'

/** What makes a visit complete. */
export const generalCompleteness = [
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
  ...texts('residentName', 'certNumId', 'compeleteRate', 'followupDate', 'followupMeth'),
  ...texts('visitEffect', 'noVisitReason', 'noVisitReasonOther'),
  ...texts('systolicPressure', 'diastolicPressure', 'heartRate'),
  ...texts('height', 'weight', 'waistline', 'bodyMassIndex'),
  ...texts('smokingStatus', 'dailySmokNum', 'drinkingStatus', 'drinkDaily', 'exerciseFrequency'),
  ...texts('dietStatus', 'sleepStatus', 'mentalState', 'obeyDoctor'),
  ...texts('discomfortSymptoms', 'symptomOther', 'healthGuidance', 'healthGuidanceOther'),
  ...texts('flupDoc', 'flupDocId', 'nextFlupDate', 'photo', 'residentSigna', 'divisionId'),
}
