import { uploadGxyFollow } from '@/api/endpoints'
import { hypertensionCompleteness } from '@/records/hypertension'
import { byResidentAndDay, takeVisitFields, withRemovedDrugs } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  toItem: withRemovedDrugs('hyptensFollowUpCurdrugstatList'),
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: hypertensionCompleteness,
  ifUnanswered: { askFor: 'hyptensFollowUpVO' },
}
