import { DISEASES, type RecordKind } from '@/records/record-kind'

export const copdActive = {
  name: '慢阻肺主动随访',
  table: 'followUp',
  type: 5,
  disease: DISEASES.copd,
  page: '/pages/demo/fang/copdActiveVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/copd-activeList',
  showList: () => import('./list'),
  buttons: 'follow-05-03',
  menu: 'followUps',
  tab: '主动随访',
  draftKey: 'copdActiveVisitCache',
  upload: async () => (await import('./upload')).copdActiveUpload,
} as const satisfies RecordKind
