/*
 * Configures how hypertension visits are uploaded, mostly by combining shared helpers. Building an
 * item and taking over server fields both work on the drug list, so its key appears twice and must
 * match.
 */
import { uploadGxyFollow } from '@/api/endpoints'
import { hypertensionCompletenessKeys } from '@/records/hypertension'
import { copyServerVisitFields, getResidentDayKey, withRemovedDrugIds } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

export const hypertensionVisitUpload: UploadKind = {
  send: uploadGxyFollow,
  list: 'followUpList',
  toItem: withRemovedDrugIds('hyptensFollowUpCurdrugstatList'),
  keyOf: getResidentDayKey,
  takeOver: copyServerVisitFields('hyptensFollowUpCurdrugstatList'),
  fields: hypertensionCompletenessKeys,
  ifUnanswered: { askFor: 'hyptensFollowUpVO' },
}
