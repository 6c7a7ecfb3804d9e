/** What a hypertension follow-up is, for the page that records visits of all kinds. */
import { platform } from '@/platform'
import { followUp1, followUpData1, gxyItemData } from '@/records/hypertension'
import { DmToHbp } from '@/visits/conversions'
import type { VisitKind } from '@/visits/kind'
import { getHeightVisitRules } from '@/visits/rules/hypertension'
import { getFollowupClass, hypertensionForm } from './form'

const forms = '/pages/demo/fang'

/** The diabetes page takes these over when it is opened soon after. */
function writeFollowupSignsSnapshot(record: Record<string, unknown>): void {
  const { certNumId, height = '', weight = '', bodyMassIndex = '' } = record
  platform.storage.set('lastFollowupSigns', { certNumId, height, weight, bodyMassIndex, time: Date.now() })
}

export const hypertensionVisit: VisitKind = {
  name: '高血压随访',
  page: `${forms}/heightVisit`,
  type: 1,
  form: hypertensionForm,
  blank: followUpData1,
  rules: getHeightVisitRules,
  completeness: followUp1,
  measured: ['systolicPress', 'diastolicPress'],
  medication: 'hyptensFollowUpCurdrugstatList',
  medicineType: 'hyptensMedicineType',
  historyModule: 'height',
  signature: 'residentSigna',
  convert: DmToHbp,
  afterConversion: getFollowupClass,
  afterSave: writeFollowupSignsSnapshot,
  archive: {
    key: 'gxyMindList',
    diseaseCode: '0202',
    blank: gxyItemData,
    fromVisit: ['residentName', 'systolicPress', 'diastolicPress', 'height', 'weight', 'bodyMassIndex'],
  },
  turnsInto: [
    { diseaseCode: '0203', name: '糖尿病随访', page: `${forms}/diabetesVisit` },
    { diseaseCode: '0204', name: '慢阻肺随访', page: `${forms}/copdVisit` },
  ],
  turnsIntoNothing: '居民没有糖尿病或慢阻肺，无法转换',
}
