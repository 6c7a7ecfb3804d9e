/*
 * Describes the constitution record kind to the rest of the application. The pages and the upload
 * code are imported inside functions, so they load only when needed.
 */
import type { RecordKind } from '@/records/record-kind'

export const constitutionKind = {
  name: '中医药',
  table: 'chineseMedicine',
  page: '/pages/demo/tijian/kvotcm',
  showPage: () => import('./page.vue'),
  title: '体检/中医保健',
  detailTitle: '中医药',
  list: '/pages/demo/tijian/kvotcmList',
  showList: () => import('./list'),
  listTitle: '体检/老年人问诊',
  menu: 'constitutions',
  upload: async () => (await import('./upload')).constitutionUpload,
} as const satisfies RecordKind
