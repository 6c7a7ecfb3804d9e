import { uploadTnbFollow } from '@/api/endpoints'
import { diabetesCompletenessKeys } from '@/records/diabetes'
import { byResidentAndDay, copyServerVisitFields, withRemovedDrugs } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const diabetesUpload: UploadKind = {
  send: uploadTnbFollow,
  list: 'followUpList',
  toItem: withRemovedDrugs('diabatesFollowUpCurdrugstatList'),
  keyOf: byResidentAndDay,
  takeOver: copyServerVisitFields('diabatesFollowUpCurdrugstatList'),
  fields: diabetesCompletenessKeys,
  ifUnanswered: { askFor: 'diabatesFollowUpVO' },
}
