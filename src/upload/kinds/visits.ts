import { uploadCommonFollowUp, uploadGxyFollow, uploadTnbFollow } from '@/api/endpoints'
import { followUp2 } from '@/records/diabetes'
import { followUp1 } from '@/records/hypertension'
import type { StoredRecord } from '@/records/stored'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { buildFollowUpBusinessKey } from '../answers/pairing'
import type { UploadKind } from '../types'
import { takeFields } from './common'

const keyOf = ({ certNumId, followupDate }: StoredRecord) => buildFollowUpBusinessKey(certNumId, followupDate)

/** What the server gives a visit for a disease, besides the identifiers of its drugs. */
const GIVEN = ['id', 'versionNo', 'examNum', 'visitId', 'addFollowUpTimes', 'followupType']

/** The server takes the days of general visits without a time. */
function mapCommonFollowUpDTO(visit: StoredRecord): StoredRecord {
  const day = (value: unknown) => formatLocalSyncDateKey(value) || value
  return { ...visit, followupDate: day(visit.followupDate), nextFlupDate: day(visit.nextFlupDate) }
}

export const hypertension: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  keyOf,
  takeOver: takeFields(...GIVEN, 'hyptensFollowUpCurdrugstatList'),
  ifUnanswered: { name: 'hyptensFollowUpVO', byDay: true, fields: followUp1 },
}

export const diabetes: UploadKind = {
  send: uploadTnbFollow,
  list: 'followUpList',
  keyOf,
  takeOver: takeFields(...GIVEN, 'diabatesFollowUpCurdrugstatList'),
  ifUnanswered: { name: 'diabatesFollowUpVO', byDay: true, fields: followUp2 },
}

export const general: UploadKind = {
  send: uploadCommonFollowUp,
  list: 'dataList',
  toItem: mapCommonFollowUpDTO,
  keyOf,
  takeOver: takeFields('id', 'versionNo', 'visitId', 'followupType'),
}
