import type { FormRecord } from '@/forms/types'
import { adaptBackendFields } from '../general-record'
import { copd, copdActive, copdScreening } from './copd'
import { diabetes } from './diabetes'
import { general } from './general'
import { hypertension } from './hypertension'
import type { Places } from './place'

export interface HistoryModule {
  label: string
  short: string
  table: 'followUp' | 'commonFollowUp'
  /** Tells the kinds that share a table apart. */
  type?: number
  places: Places
  /** Makes the form's record of what the server sent. */
  adapt?: (record: FormRecord) => FormRecord
}

export type HistoryModuleKey = 'height' | 'diabetes' | 'common' | 'copd' | 'copdActive' | 'copdScreening'

/** The kinds of visits that take over from each other, in the order in which the doctor sees them. */
export const HISTORY_MODULES: Record<HistoryModuleKey, HistoryModule> = {
  height: { label: '高血压随访', short: '高血压', table: 'followUp', type: 1, places: hypertension },
  diabetes: { label: '糖尿病随访', short: '糖尿病', table: 'followUp', type: 2, places: diabetes },
  common: {
    label: '一般人群随访',
    short: '一般人群',
    table: 'commonFollowUp',
    places: general,
    adapt: adaptBackendFields,
  },
  copd: { label: '慢阻肺随访', short: '慢阻肺', table: 'followUp', type: 4, places: copd },
  copdActive: { label: '慢阻肺主动随访', short: '主动随访', table: 'followUp', type: 5, places: copdActive },
  copdScreening: {
    label: '慢阻肺筛查问卷',
    short: '筛查问卷',
    table: 'followUp',
    type: 16,
    places: copdScreening,
  },
}

export const HISTORY_MODULE_KEYS = Object.keys(HISTORY_MODULES) as HistoryModuleKey[]
