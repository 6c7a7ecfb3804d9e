import { uploadCommonFollowUp } from '@/api/endpoints'
import { parseDay } from '@/common/dates'
import type { StoredRecord } from '@/records/stored'
import { byResidentAndDay, copyServerFields } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { generalCompletenessKeys } from './record'

/** The server takes the days of general visits without a time. */
function mapCommonFollowUpDTO(visit: StoredRecord): StoredRecord {
  const day = (value: unknown) => parseDay(value) || value
  return { ...visit, followupDate: day(visit.followupDate), nextFlupDate: day(visit.nextFlupDate) }
}

export const generalUpload: UploadKind = {
  send: uploadCommonFollowUp,
  list: 'dataList',
  toItem: mapCommonFollowUpDTO,
  fields: generalCompletenessKeys,
  keyOf: byResidentAndDay,
  takeOver: copyServerFields('id', 'versionNo', 'visitId', 'followupType'),
}
