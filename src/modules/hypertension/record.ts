/** What a hypertension follow-up is, for the page that records visits of all kinds. */
import { followUp1, followUpData1, gxyItemData } from '@/records/hypertension'
import { DmToHbp } from '@/visits/conversions'
import type { VisitKind } from '@/visits/kind'
import { rememberSigns } from '@/visits/last-signs'
import { getHeightVisitRules } from '@/visits/rules/hypertension'
import { getFollowupClass, hypertensionForm } from './form'

const forms = '/pages/demo/fang'

/**
 * The strings in measured, medication, signature and fromVisit are field names of the stored
 * visit, so renaming a field there means changing it here too. After convert has turned a visit
 * for another disease into this kind, afterConversion sets the class, which isn't taken over from
 * the other visit.
 */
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
  afterSave: rememberSigns,
  archive: {
    key: 'gxyMindList',
    diseaseCode: '0202',
    blank: gxyItemData,
    // Supplies the values known when an archive is opened: the day of diagnosis and the doctor's
    // number, which is stored as respDocId. Measurements are named separately in fromVisit.
    opening: (diagnosed, { doctorNo }) => ({
      checkoutSrc: '1',
      viability: '1',
      clinicAddress: '1',
      clinicalDate: diagnosed,
      respDocId: doctorNo,
    }),
    fromVisit: ['residentName', 'systolicPress', 'diastolicPress', 'height', 'weight', 'bodyMassIndex'],
  },
  turnsInto: [
    { diseaseCode: '0203', name: '糖尿病随访', page: `${forms}/diabetesVisit` },
    { diseaseCode: '0204', name: '慢阻肺随访', page: `${forms}/copdVisit` },
  ],
  turnsIntoNothing: '居民没有糖尿病或慢阻肺，无法转换',
}
