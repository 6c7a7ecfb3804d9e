import type { RecordKind } from '@/records/record-kind'

export const general = {
  name: '一般人群随访',
  table: 'commonFollowUp',
  page: '/pages/demo/fang/commonVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/common-followList',
  showList: () => import('./list'),
  buttons: 'follow-12',
  menu: 'followUps',
  menus: { followUps: { type: '12', name: '一般人群列表' } },
  routeKey: 'common-followup',
  upload: async () => (await import('./upload')).generalUpload,
} as const satisfies RecordKind
