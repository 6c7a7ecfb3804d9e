/*
 * Describes dietary follow-ups to the code that handles records: their pages, menu entry and way
 * in, with the page modules imported only on demand.
 */
import type { RecordKind } from '@/records/record-kind'

export const dietaryKind = {
  name: '药食同源随访',
  page: '/pages/demo/dietary/tcm-dietary-form',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/dietary/tcm-dietary-list',
  showList: () => import('./list.vue'),
  listTitle: '药食同源列表',
  menu: 'followUps',
  menus: { followUps: { type: '11', name: '药食同源' } },
  way: { key: 'tcm-dietary', find: async () => (await import('./detail-route')).tcmDietaryRoute },
} as const satisfies RecordKind
