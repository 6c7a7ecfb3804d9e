/** Sends the visit that stands in the form, at once and without the list. */
import { readDay } from '@/common/dates'
import type { StoredRecord } from '@/records/stored'
import { pickGiven } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/** The fields that the server takes from the form, under its names; empty texts where there is nothing. */
export function mapToUploadDTO(visit: StoredRecord): StoredRecord {
  const keys = [
    'systolicPressure',
    'diastolicPressure',
    'heartRate',
    'height',
    'weight',
    'waistline',
    'smokingStatus',
    'drinkingStatus',
    'dietStatus',
    'sleepStatus',
    'exerciseFrequency',
    'discomfortSymptoms',
    'healthGuidance',
  ]
  return {
    idcard: visit.certNumId ?? '',
    followupDate: readDay(visit.followupDate),
    nextFollowupDate: readDay(visit.nextFlupDate),
    ...Object.fromEntries(keys.map((key) => [key, visit[key] ?? ''])),
  }
}

/** Who entered the visit stays as the doctor said it: the server isn't told. */
export const shownVisit: Partial<UploadKind> = {
  toItem: mapToUploadDTO,
  takeOver: (server) => pickGiven(server, ['id', 'visitId', 'examNum']),
}
