/**
 * The kinds of records, one line each: what doctors call them, where they are stored, and on which pages they stand.
 * Menus, the way between a resident's records, downloads, uploads, conversions and the page of all visits read it here.
 */
import type { BusinessTableName } from '@/database/business-tables'
import type { SpecialArchiveKey } from './special-archives'

export interface Disease {
  /** In the history of a resident's archive. */
  code: string
  name: string
  /** The class of the population that its patients belong to. */
  popClass: string
}

export const DISEASES = {
  hypertension: { code: '0202', name: '高血压', popClass: '05' },
  diabetes: { code: '0203', name: '糖尿病', popClass: '06' },
  copd: { code: '0204', name: '慢阻肺', popClass: '15' },
} as const satisfies Record<string, Disease>

export interface RecordKind {
  name: string
  /** Its table; special archives wait in a list in storage instead. */
  table?: BusinessTableName
  storedAs?: SpecialArchiveKey
  /** The value of the column `type`, in the table that holds several kinds. */
  type?: number
  disease?: Disease
  /** Shows one record. */
  page: string
  list?: string
  /** Under which the server grants the buttons of the list. */
  buttons?: string
  /** The menus' name for the way to a resident's record of this kind. */
  routeKey?: string
  /** Pages and lists of the kinds with a tab stand beside each other under these names. */
  tab?: string
  /** In storage, where a record that isn't saved waits while the doctor is on a tab beside it. */
  draftKey?: string
}

const forms = '/pages/demo/fang'
const lists = '/pages/demo/followList'

// biome-ignore format: a table reads best with a line for each kind
export const recordKinds = {
  profile: { name: '个人档案', table: 'profile', page: '/pages/demo/info/index', list: `${lists}/recordList`, buttons: 'follow-01', routeKey: 'profile' },

  hypertension: { name: '高血压随访', table: 'followUp', type: 1, disease: DISEASES.hypertension, page: `${forms}/heightVisit`, list: `${lists}/highblood-followList`, buttons: 'follow-03', routeKey: 'hypertension-followup' },
  diabetes: { name: '糖尿病随访', table: 'followUp', type: 2, disease: DISEASES.diabetes, page: `${forms}/diabetesVisit`, list: `${lists}/sugar-followList`, buttons: 'follow-04', routeKey: 'diabetes-followup' },
  copdScreening: { name: '慢阻肺筛查问卷', table: 'followUp', type: 16, page: `${forms}/copd-screening-form`, list: `${lists}/copd-screening-list`, buttons: 'follow-05-01', tab: '筛查问卷', draftKey: 'copdScreeningCache' },
  copd: { name: '慢阻肺随访', table: 'followUp', type: 4, disease: DISEASES.copd, page: `${forms}/copdVisit`, list: `${lists}/copd-followList`, buttons: 'follow-05-02', routeKey: 'copd-followup', tab: '常规随访', draftKey: 'copdVisitCache' },
  copdActive: { name: '慢阻肺主动随访', table: 'followUp', type: 5, disease: DISEASES.copd, page: `${forms}/copdActiveVisit`, list: `${lists}/copd-activeList`, buttons: 'follow-05-03', tab: '主动随访', draftKey: 'copdActiveVisitCache' },
  general: { name: '一般人群随访', table: 'commonFollowUp', page: `${forms}/commonVisit`, list: `${lists}/common-followList`, buttons: 'follow-12', routeKey: 'common-followup' },

  hypertensionArchive: { name: '高血压专档', storedAs: 'gxyMindList', disease: DISEASES.hypertension, page: `${forms}/heightDiagnose`, list: `${lists}/highblood-mindList`, routeKey: 'hypertension-archive' },
  diabetesArchive: { name: '糖尿病专档', storedAs: 'tnbMindList', disease: DISEASES.diabetes, page: `${forms}/diabetesDiagnose`, list: `${lists}/sugar-mindList`, routeKey: 'diabetes-archive' },
  copdArchive: { name: '慢阻肺专档', storedAs: 'copdMindList', disease: DISEASES.copd, page: `${forms}/copdDiagnose`, list: `${lists}/copd-mindList`, routeKey: 'copd-archive' },

  household: { name: '家庭档案', table: 'familyFile', page: `${forms}/familyInfo`, list: `${forms}/familyList`, routeKey: 'family-file' },
  householdContract: { name: '家庭医生签约', table: 'familyFile', page: `${forms}/familyInfo`, list: `${forms}/familyList`, routeKey: 'family-sign' },
  contract: { name: '个人签约', table: 'personSign', page: `${forms}/personSign`, list: `${lists}/personSignList`, routeKey: 'person-sign' },

  checkup: { name: '个人体检', table: 'pushDatas', page: '/pages/demo/kvo/index', list: '/pages/demo/tijian/tjList', routeKey: 'tijian' },
  constitution: { name: '中医药', table: 'chineseMedicine', page: '/pages/demo/tijian/kvotcm', list: '/pages/demo/tijian/kvotcmList' },
  dietary: { name: '药食同源随访', page: '/pages/demo/dietary/tcm-dietary-form', list: '/pages/demo/dietary/tcm-dietary-list', routeKey: 'tcm-dietary' },
} as const satisfies Record<string, RecordKind>

export type RecordKindName = keyof typeof recordKinds
