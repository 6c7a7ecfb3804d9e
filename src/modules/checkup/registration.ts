/*
 * Describes check-ups to the code that handles all kinds of records: table, pages, menus and
 * upload.
 */
import type { RecordKind } from '@/records/record-kind'

export const checkupKind = {
  name: '个人体检',
  table: 'pushDatas',
  page: '/pages/demo/kvo/index',
  // The dynamic imports here and below load each module at the first call, not together with this
  // registration.
  showPage: () => import('./page.vue'),
  title: '体检/健康问诊',
  detailTitle: '体检',
  list: '/pages/demo/tijian/tjList',
  showList: () => import('./list'),
  listTitle: '健康问诊列表',
  menu: 'checkups',
  menus: { followUps: { type: '8', name: '体检管理', ifSet: 'followupNavPhysical' } },
  way: { key: 'tijian', find: async () => (await import('./detail-route')).checkupRoute },
  upload: async () => (await import('./upload')).checkupUpload,
} as const satisfies RecordKind
