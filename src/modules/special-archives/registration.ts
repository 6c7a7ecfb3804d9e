/** The special archives: a resident can have one for each disease, in addition to the visits. */
import { DISEASES, type RecordKind } from '@/records/record-kind'

/**
 * `storedAs` is the key of the list in the device's storage, so changing it would leave the stored
 * archives behind unread. `as const satisfies` checks the shape but keeps the literal types of
 * values such as this key.
 */
export const hypertensionArchiveKind = {
  name: '高血压专档',
  storedAs: 'gxyMindList',
  disease: DISEASES.hypertension,
  page: '/pages/demo/fang/heightDiagnose',
  showPage: () => import('./hypertension-page.vue'),
  title: '高血压建档',
  list: '/pages/demo/followList/highblood-mindList',
  // `list.ts` reads `recordKinds` while it loads. Importing it only on the call lets that table be
  // complete first.
  showList: async () => (await import('./list')).hypertensionArchiveListModule,
  isOpenByDefault: true,
  menu: 'followUps',
  menus: { followUps: { type: '4', name: '高血压专档' } },
  way: {
    key: 'hypertension-archive',
    // All three kinds share one resolver, which tells them apart by the `storedAs` that it is
    // given.
    find: async () => (await import('./detail-route')).specialArchiveRoute,
  },
  upload: async () => (await import('./upload')).hypertensionArchiveUpload,
  amongAll: { value: 4, turn: 2, title: '高血压档案' },
} as const satisfies RecordKind

export const diabetesArchiveKind = {
  name: '糖尿病专档',
  storedAs: 'tnbMindList',
  disease: DISEASES.diabetes,
  page: '/pages/demo/fang/diabetesDiagnose',
  showPage: () => import('./diabetes-page.vue'),
  title: '糖尿病建档',
  list: '/pages/demo/followList/sugar-mindList',
  showList: async () => (await import('./list')).diabetesArchiveListModule,
  isOpenByDefault: true,
  menu: 'followUps',
  menus: { followUps: { type: '5', name: '糖尿病专档' } },
  way: {
    key: 'diabetes-archive',
    find: async () => (await import('./detail-route')).specialArchiveRoute,
  },
  upload: async () => (await import('./upload')).diabetesArchiveUpload,
  amongAll: { value: 5, turn: 4, title: '糖尿病档案' },
} as const satisfies RecordKind

/**
 * The menu's `type` and the `value` in `amongAll` are separate numbers: they agree for
 * hypertension (4) and diabetes (5), but are 10 and 7 here. One can't be derived from the other.
 */
export const copdArchiveKind = {
  name: '慢阻肺专档',
  storedAs: 'copdMindList',
  disease: DISEASES.copd,
  page: '/pages/demo/fang/copdDiagnose',
  showPage: () => import('./copd-page.vue'),
  list: '/pages/demo/followList/copd-mindList',
  showList: async () => (await import('./list')).copdArchiveListModule,
  menu: 'followUps',
  menus: { followUps: { type: '10', name: '慢阻肺专档' } },
  way: { key: 'copd-archive', find: async () => (await import('./detail-route')).specialArchiveRoute },
  upload: async () => (await import('./upload')).copdArchiveUpload,
  amongAll: { value: 7, turn: 7 },
} as const satisfies RecordKind
