/*
 * Registers two entries over the same table and pages: the household archive, and the contracts
 * entry, which differs in its menu, name and route. Neither entry has code of its own beyond
 * imports.
 */
import type { RecordKind } from '@/records/record-kind'

const commonProperties = {
  table: 'familyFile',
  page: '/pages/demo/fang/familyInfo',
  list: '/pages/demo/fang/familyList',
} as const

export const householdKind = {
  ...commonProperties,
  name: '家庭档案',
  // Imported on call, so that reading this registration doesn't load the page.
  showPage: () => import('./page.vue'),
  title: '家庭档案详情',
  detailTitle: '家庭档案',
  showList: () => import('./list.vue'),
  listTitle: '家庭档案管理',
  menu: 'contracts',
  menus: { contracts: { type: '2', name: '家庭档案管理' } },
  way: { key: 'family-file', find: async () => (await import('./detail-route')).householdRoute },
  // `upload.ts` is also loaded only when an upload asks for it.
  upload: async () => (await import('./upload')).householdUpload,
} as const satisfies RecordKind

/** Opens the household page on its contracts tab. Has its own entry in the menu of the visits. */
export const householdContractKind = {
  ...commonProperties,
  name: '家庭医生签约',
  menus: { followUps: { type: '6', name: '家庭医生签约' } },
  way: { key: 'family-sign', find: async () => (await import('./detail-route')).contractsRoute },
} as const satisfies RecordKind
