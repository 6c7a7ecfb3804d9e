import { uploadTnbFollow } from '@/api/endpoints'
import { diabetesCompleteness } from '@/records/diabetes'
import { byResidentAndDay, takeVisitFields, withRemovedDrugs } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const diabetesUpload: UploadKind = {
  send: uploadTnbFollow,
  list: 'followUpList',
  toItem: withRemovedDrugs('diabatesFollowUpCurdrugstatList'),
  keyOf: byResidentAndDay,
  takeOver: takeVisitFields('diabatesFollowUpCurdrugstatList'),
  fields: diabetesCompleteness,
  ifUnanswered: { askFor: 'diabatesFollowUpVO' },
}
