import { uploadGxyFollow } from '@/api/endpoints'
import { hypertensionCompleteness } from '@/records/hypertension'
import { byResidentAndDay, takeVisitFields } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: hypertensionCompleteness,
  ifUnanswered: { name: 'hyptensFollowUpVO', byDay: true },
}
