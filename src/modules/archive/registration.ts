/*
 * Describes the archive as a record kind: its table, pages, menus and the names that the server
 * uses for its values. Pages, upload and detail route sit behind functions, so their modules load
 * only when one is called.
 */
import type { RecordKind } from '@/records/record-kind'

export const profileKind = {
  name: '个人档案',
  table: 'profile',
  page: '/pages/demo/info/index',
  showPage: () => import('./page.vue'),
  title: '个人信息档案',
  detailTitle: '个人档案',
  list: '/pages/demo/followList/recordList',
  showList: () => import('./list.vue'),
  isOpenByDefault: true,
  buttons: 'follow-01',
  menus: { followUps: { type: '1', name: '档案列表' }, contracts: { type: '1', name: '个人档案' } },
  way: { key: 'profile', find: async () => (await import('./detail-route')).profileArchiveRoute },
  upload: async () => (await import('./upload')).archiveUpload,
  amongAll: { value: 1, turn: 1 },
  serverNames: {
    instead: {
      name: 'residentName',
      realName: 'residentName',
      personName: 'residentName',
      userName: 'residentName',
    },
  },
} as const satisfies RecordKind
