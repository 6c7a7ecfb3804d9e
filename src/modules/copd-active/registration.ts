/*
 * Registers active COPD visits as a kind of record in the table followUp, which COPD screenings
 * use too, with type 5 where those have 16. The pages and the import and upload mappings sit
 * behind dynamic imports, so reading this entry doesn't load them.
 */
import { copdKind } from '@/modules/copd/registration'
import { DISEASES, type RecordKind } from '@/records/record-kind'

export const copdActiveKind = {
  name: '慢阻肺主动随访',
  short: '主动随访',
  table: 'followUp',
  type: 5,
  disease: DISEASES.copd,
  page: '/pages/demo/fang/copdActiveVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/copd-activeList',
  showList: () => import('./list'),
  buttons: 'follow-05-03',
  allowedWith: copdKind.list,
  menu: 'followUps',
  tab: { place: 3, name: '主动随访', draftKey: 'copdActiveVisitCache' },
  imports: async () => (await import('./import')).copdActiveImportMapping,
  upload: async () => (await import('./upload')).copdActiveVisitUpload,
  serverNames: {
    both: { visitDate: 'followupDate', nextDate: 'nextFlupDate', visitDoctor: 'flupDocId' },
  },
} as const satisfies RecordKind
