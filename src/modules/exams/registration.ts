/*
 * Describes urine tests and ECG records as plain data: names, routes, the key of the exam list,
 * and how to load the pages and upload code. Those parts are imported inside functions, so they
 * load on first use. Exams are saved under examsIn, so another key would leave the saved ones
 * behind.
 */
import type { RecordKind } from '@/records/record-kind'

export const urineTestKind = {
  name: '尿检',
  examsIn: 'pushDatasOther',
  page: '/pages/demo/tijian/niao',
  showPage: () => import('./urine/page.vue'),
  list: '/pages/demo/tijian/niaoList',
  showList: () => import('./urine/list.vue'),
  listTitle: '尿检列表',
  menu: 'checkups',
  upload: async () => (await import('./upload')).urineUpload,
  serverNames: {
    taken: {
      leu: 'urnLeukocyte',
      nit: 'urNtrit',
      ubg: 'urobilngen',
      urineRtProtein: 'urPrtn',
      ph: 'urPh',
      urinRtOccbd: 'urOccBld',
      sg: 'urSpecGrv',
      urinRtKetonbd: 'urKtnBdy',
      bil: 'urBllrbn',
      urinRtSugar: 'urGls',
    },
  },
} as const satisfies RecordKind

export const ecgRecordKind = {
  name: '心电图',
  examsIn: 'pushDatasEcgs',
  page: '/pages/demo/tijian/ecg',
  showPage: () => import('./ecg/page.vue'),
  title: '体检/心电图',
  detailTitle: '心电图',
  list: '/pages/demo/tijian/ecgList',
  showList: () => import('./ecg/list.vue'),
  listTitle: '体检/心电图列表',
  menu: 'checkups',
  upload: async () => (await import('./upload')).ecgUpload,
} as const satisfies RecordKind
