/*
 * Sets out how three kinds of visits are uploaded: the request, the name of the list in it, the
 * key that pairs a result with its visit, and the fields taken over from the answer. Hypertension
 * and diabetes visits have no `toItem` and name a field set for unanswered uploads, while general
 * visits first pass through a mapping that shortens their dates.
 */
import { uploadCommonFollowUp, uploadGxyFollow, uploadTnbFollow } from '@/api/endpoints'
import { followUp2 } from '@/records/diabetes'
import { followUp1 } from '@/records/hypertension'
import type { StoredRecord } from '@/records/stored'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import type { UploadKind } from '../types'
import { byResidentAndDay, takeFields, takeVisitFields } from './common'

/** The server takes the days of general visits without a time. */
function mapCommonFollowUpDTO(visit: StoredRecord): StoredRecord {
  // When no day can be formed, the value goes out unchanged, so an empty or unreadable date isn't
  // replaced.
  const day = (value: unknown) => formatLocalSyncDateKey(value) || value
  return { ...visit, followupDate: day(visit.followupDate), nextFlupDate: day(visit.nextFlupDate) }
}

export const hypertension: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('hyptensFollowUpCurdrugstatList'),
  ifUnanswered: { name: 'hyptensFollowUpVO', byDay: true, fields: followUp1 },
}

export const diabetes: UploadKind = {
  send: uploadTnbFollow,
  list: 'followUpList',
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('diabatesFollowUpCurdrugstatList'),
  ifUnanswered: { name: 'diabatesFollowUpVO', byDay: true, fields: followUp2 },
}

export const general: UploadKind = {
  send: uploadCommonFollowUp,
  list: 'dataList',
  toItem: mapCommonFollowUpDTO,
  keyOf: byResidentAndDay,
  takeOver: takeFields('id', 'versionNo', 'visitId', 'followupType'),
}
