/*
 * Tells the upload how to send diabetes visits, identify them by resident and day, and take over
 * the server's fields, with the drug list named for both directions.
 */
import { uploadTnbFollow } from '@/api/endpoints'
import { diabetesCompletenessKeys } from '@/records/diabetes'
import { copyServerVisitFields, getResidentDayKey, withRemovedDrugIds } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const diabetesVisitUpload: UploadKind = {
  send: uploadTnbFollow,
  list: 'followUpList',
  toItem: withRemovedDrugIds('diabatesFollowUpCurdrugstatList'),
  keyOf: getResidentDayKey,
  takeOver: copyServerVisitFields('diabatesFollowUpCurdrugstatList'),
  fields: diabetesCompletenessKeys,
  ifUnanswered: { askFor: 'diabatesFollowUpVO' },
}
