import { uploadGxyFollow } from '@/api/endpoints'
import { followUp1 } from '@/records/hypertension'
import { byResidentAndDay, takeVisitFields } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: followUp1,
  ifUnanswered: { name: 'hyptensFollowUpVO', byDay: true },
}
