/*
 * Describes hypertension visits to the rest of the app, with their table, pages and menu entry,
 * and loads the page, list, import and upload code by dynamic import when the function for it is
 * called.
 */
import { DISEASES, type RecordKind } from '@/records/record-kind'

/**
 * `as const satisfies` checks the shape but keeps literal types, so `type` stays 1 instead of
 * widening to number.
 */
export const hypertensionKind = {
  name: '高血压随访',
  short: '高血压',
  table: 'followUp',
  type: 1,
  disease: DISEASES.hypertension,
  page: '/pages/demo/fang/heightVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/highblood-followList',
  showList: () => import('./list'),
  isOpenByDefault: true,
  buttons: 'follow-03',
  menu: 'followUps',
  menus: { followUps: { type: '2', name: '高血压列表' } },
  way: {
    key: 'hypertension-followup',
    find: async () => (await import('@/visits/detail-route')).visitRoute,
  },
  imports: async () => (await import('./import')).hypertensionImportMapping,
  upload: async () => (await import('./upload')).hypertensionVisitUpload,
  amongAll: { value: 2, turn: 3 },
} as const satisfies RecordKind
