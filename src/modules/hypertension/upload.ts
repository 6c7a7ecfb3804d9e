import { uploadGxyFollow } from '@/api/endpoints'
import { hypertensionCompletenessKeys } from '@/records/hypertension'
import { copyServerVisitFields, getResidentDayKey, withRemovedDrugs } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  toItem: withRemovedDrugs('hyptensFollowUpCurdrugstatList'),
  keyOf: getResidentDayKey,
  takeOver: copyServerVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: hypertensionCompletenessKeys,
  ifUnanswered: { askFor: 'hyptensFollowUpVO' },
}
