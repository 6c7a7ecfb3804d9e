import type { RecordKind } from '@/records/record-kind'

export const copdScreening = {
  name: '慢阻肺筛查问卷',
  table: 'followUp',
  type: 16,
  page: '/pages/demo/fang/copd-screening-form',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/copd-screening-list',
  showList: () => import('./list'),
  buttons: 'follow-05-01',
  menu: 'followUps',
  tab: '筛查问卷',
  draftKey: 'copdScreeningCache',
  upload: async () => (await import('./upload')).copdScreeningUpload,
} as const satisfies RecordKind
