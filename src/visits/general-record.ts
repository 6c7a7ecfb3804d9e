import { isEmptyFor } from '@/common/emptiness'
import { mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'

/** The server's names for some fields of a general visit, and the form's. */
export const BACKEND_FIELD_MAP = [
  ['smoke', 'smokingStatus'],
  ['drink', 'drinkingStatus'],
  ['exerciseFreq', 'exerciseFrequency'],
  ['symptom', 'discomfortSymptoms'],
  ['doctorName', 'flupDoc'],
  ['doctorCode', 'flupDocId'],
  ['nextFollowupDate', 'nextFlupDate'],
] as const

/** Gives a downloaded visit the keys of the form where it has no value under them yet. */
export function adaptBackendFields(record: FormRecord): FormRecord {
  const missing = BACKEND_FIELD_MAP.filter(([, key]) => isEmptyFor.required(record[key]))
  return { ...record, ...mapRecord(record, missing, { isEmpty: isEmptyFor.required }) }
}
