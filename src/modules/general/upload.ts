import { uploadCommonFollowUp } from '@/api/endpoints'
import { readDay } from '@/common/dates'
import type { StoredRecord } from '@/records/stored'
import { byResidentAndDay, takeFields } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { generalCompleteness } from './record'

/** The server takes the days of general visits without a time. */
function mapCommonFollowUpDTO(visit: StoredRecord): StoredRecord {
  const day = (value: unknown) => readDay(value) || value
  return { ...visit, followupDate: day(visit.followupDate), nextFlupDate: day(visit.nextFlupDate) }
}

export const generalUpload: UploadKind = {
  send: uploadCommonFollowUp,
  list: 'dataList',
  toItem: mapCommonFollowUpDTO,
  fields: generalCompleteness,
  keyOf: byResidentAndDay,
  takeOver: takeFields('id', 'versionNo', 'visitId', 'followupType'),
}
