import { DISEASES, type RecordKind } from '@/records/record-kind'

export const copd = {
  name: '慢阻肺随访',
  table: 'followUp',
  type: 4,
  disease: DISEASES.copd,
  page: '/pages/demo/fang/copdVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/copd-followList',
  showList: () => import('./list'),
  buttons: 'follow-05-02',
  menu: 'followUps',
  menus: { followUps: { type: '9', name: '慢阻肺列表' } },
  routeKey: 'copd-followup',
  tab: '常规随访',
  draftKey: 'copdVisitCache',
  upload: async () => (await import('./upload')).copdUpload,
  amongAll: { value: 6, turn: 6 },
} as const satisfies RecordKind
