/*
 * Describes the personal contract as a record kind, with its table, pages and menu entries. The
 * page, list, route and upload sit behind functions with dynamic imports, so registering the kind
 * doesn't load them.
 */
import type { RecordKind } from '@/records/record-kind'

export const contractKind = {
  name: '个人签约',
  table: 'personSign',
  page: '/pages/demo/fang/personSign',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/personSignList',
  showList: () => import('./list'),
  isOpenByDefault: true,
  menu: 'contracts',
  menus: {
    followUps: { type: '7', name: '个人签约管理' },
    contracts: { type: '3', name: '个人签约管理' },
  },
  way: { key: 'person-sign', find: async () => (await import('./detail-route')).personSignRoute },
  upload: async () => (await import('./upload')).contractUpload,
} as const satisfies RecordKind
