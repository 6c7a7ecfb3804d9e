/*
 * Registers general-population visits with the names, pages, menu entry and server field names
 * that describe them. Pages, import mapping and upload are loaded only when their functions are
 * called.
 */
import type { RecordKind } from '@/records/record-kind'

/**
 * `as const satisfies` checks the entry against `RecordKind` but keeps literal types such as the
 * table name. In `serverNames`, the server's name stands left and the record's right.
 */
export const generalKind = {
  name: '一般人群随访',
  short: '一般人群',
  table: 'commonFollowUp',
  page: '/pages/demo/fang/commonVisit',
  showPage: () => import('./page.vue'),
  list: '/pages/demo/followList/common-followList',
  showList: () => import('./list'),
  buttons: 'follow-12',
  menu: 'followUps',
  menus: { followUps: { type: '12', name: '一般人群列表' } },
  way: { key: 'common-followup', find: async () => (await import('@/visits/detail-route')).visitRoute },
  imports: async () => (await import('./import')).generalImportMapping,
  upload: async () => (await import('./upload')).generalUpload,
  serverNames: {
    both: { nextFollowupDate: 'nextFlupDate' },
    given: {
      smoke: 'smokingStatus',
      drink: 'drinkingStatus',
      exerciseFreq: 'exerciseFrequency',
      symptom: 'discomfortSymptoms',
      doctorName: 'flupDoc',
      doctorCode: 'flupDocId',
    },
    taken: { idcard: 'certNumId' },
  },
} as const satisfies RecordKind
