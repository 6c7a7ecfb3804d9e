/*
 * Describes how general-population visits are uploaded: how a stored visit becomes an item, which
 * fields matter, and which server values are taken over afterwards.
 */
import { uploadCommonFollowUp } from '@/api/endpoints'
import { parseDay } from '@/common/dates'
import type { StoredRecord } from '@/records/stored-record'
import { copyServerFields, getResidentDayKey } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { generalCompletenessKeys } from './record'

/** Removes the time of day from the dates, because the server expects days. */
function mapCommonFollowUpDTO(visit: StoredRecord): StoredRecord {
  // Keeps the original value if `parseDay` finds no day in it.
  const toDay = (value: unknown) => parseDay(value) || value
  // Builds a new object, so the stored visit keeps its times.
  return { ...visit, followupDate: toDay(visit.followupDate), nextFlupDate: toDay(visit.nextFlupDate) }
}

export const generalUpload: UploadKind = {
  send: uploadCommonFollowUp,
  list: 'dataList',
  toItem: mapCommonFollowUpDTO,
  fields: generalCompletenessKeys,
  keyOf: getResidentDayKey,
  takeOver: copyServerFields('id', 'versionNo', 'visitId', 'followupType'),
}
