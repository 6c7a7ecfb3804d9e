/*
 * Registers COPD screenings as type 16 in the table followUp. The names under serverNames pair
 * idCard and registerDate, which the form stores, with the form's own certNumId and followupDate,
 * so both sides have to change together.
 */
import { copdKind } from '@/modules/copd/registration'
import type { RecordKind } from '@/records/record-kind'

export const copdScreeningKind = {
  name: '慢阻肺筛查问卷',
  short: '筛查问卷',
  table: 'followUp',
  type: 16,
  page: '/pages/demo/fang/copd-screening-form',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/copd-screening-list',
  showList: () => import('./list'),
  buttons: 'follow-05-01',
  allowedWith: copdKind.list,
  menu: 'followUps',
  tab: { place: 1, name: '筛查问卷', draftKey: 'copdScreeningCache' },
  imports: async () => (await import('./import')).copdScreeningImportMapping,
  upload: async () => (await import('./upload')).copdScreeningUpload,
  serverNames: {
    given: { idCard: 'certNumId', registerDate: 'followupDate', registerUser: 'registerUserId' },
  },
} as const satisfies RecordKind
