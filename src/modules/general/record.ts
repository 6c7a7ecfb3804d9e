/*
 * Holds the field names of a general-population visit: those that count as required content, and
 * the empty texts that a new visit starts from.
 */
import { createEmptyTexts } from '@/records/blank'

/**
 * `kind.ts` removes unsupported fields before it computes completeness, but the upload uses the
 * full list. A key added here therefore affects both.
 */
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

/**
 * Contains every completeness key, besides optional fields such as `waistline` and the calculated
 * `bodyMassIndex`.
 */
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
