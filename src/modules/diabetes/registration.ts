/*
 * Describes the diabetes visit as a record kind, from its table and menu entry to its pages and
 * import and upload parts.
 */
import { DISEASES, type RecordKind } from '@/records/record-kind'

export const diabetesKind = {
  name: '糖尿病随访',
  short: '糖尿病',
  table: 'followUp',
  type: 2,
  disease: DISEASES.diabetes,
  page: '/pages/demo/fang/diabetesVisit',
  // The pages and the import and upload parts load through functions, so their modules are fetched
  // when first needed.
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/sugar-followList',
  showList: () => import('./list'),
  isOpenByDefault: true,
  buttons: 'follow-04',
  menu: 'followUps',
  menus: { followUps: { type: '3', name: '糖尿病列表' } },
  way: { key: 'diabetes-followup', find: async () => (await import('@/visits/detail-route')).visitRoute },
  imports: async () => (await import('./import')).diabetesImportMapping,
  upload: async () => (await import('./upload')).diabetesVisitUpload,
  amongAll: { value: 3, turn: 5 },
} as const satisfies RecordKind
