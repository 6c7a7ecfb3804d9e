/*
 * Describes COPD follow-ups in one constant object that holds plain values and functions which
 * load further code. The page, the list, the import mapping and the upload sit behind dynamic
 * imports, so each module loads when its function is called and not when this object is evaluated.
 * `serverNames.taken` pairs one name of a value with another, such as `weight` with
 * `currentWeight`.
 */
import { DISEASES, type RecordKind } from '@/records/record-kind'

/**
 * One constant serves `list` and `allowedWith`, so the two paths stay equal.
 */
const COPD_LIST_PAGE = '/pages/demo/followList/copd-followList'

/**
 * `as const` keeps literal types such as 4 for `type`, and `satisfies` checks the object against
 * `RecordKind` without widening them.
 */
export const copdKind = {
  name: '慢阻肺随访',
  short: '慢阻肺',
  table: 'followUp',
  type: 4,
  disease: DISEASES.copd,
  page: '/pages/demo/fang/copdVisit',
  showPage: () => import('./page.vue'),
  list: COPD_LIST_PAGE,
  showList: () => import('./list'),
  buttons: 'follow-05-02',
  allowedWith: COPD_LIST_PAGE,
  menu: 'followUps',
  menus: { followUps: { type: '9', name: '慢阻肺列表' } },
  way: { key: 'copd-followup', find: async () => (await import('@/visits/detail-route')).visitRoute },
  tab: { place: 2, name: '常规随访', draftKey: 'copdVisitCache' },
  imports: async () => (await import('./import')).copdImportMapping,
  upload: async () => (await import('./upload')).copdVisitUpload,
  amongAll: { value: 6, turn: 6 },
  serverNames: {
    taken: {
      visitDate: 'followupDate',
      visitWay: 'followupMeth',
      constriction: 'bloodPressure',
      diastolic: 'bloodPressureTwo',
      weight: 'currentWeight',
      bmi: 'currentBodMasIndx',
      symptoms: 'copdSymptoms',
      psychologyChange: 'psychAdjst',
      obeyDoctor: 'compliBeh',
      medicine: 'medicCompli',
      jtOtherFzy: 'jt_other_fzy',
      wcOtherFzy: 'wc_other_fzy',
      hxminTime: 'hxmin_time',
      visitEvaluate: 'followupClass',
      nextDate: 'nextFlupDate',
    },
  },
} as const satisfies RecordKind
