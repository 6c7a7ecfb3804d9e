import { uploadGxyFollow } from '@/api/endpoints'
import { hypertensionCompletenessKeys } from '@/records/hypertension'
import { byResidentAndDay, copyServerVisitFields, withRemovedDrugs } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  toItem: withRemovedDrugs('hyptensFollowUpCurdrugstatList'),
  keyOf: byResidentAndDay,
  takeOver: copyServerVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: hypertensionCompletenessKeys,
  ifUnanswered: { askFor: 'hyptensFollowUpVO' },
}
