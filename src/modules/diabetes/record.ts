/** What a diabetes follow-up is, for the page that records visits of all kinds. */
import { followUp2, tnbItemData } from '@/records/diabetes'
import { bodyMassIndex } from '@/visits/body-mass'
import { HbpToDm } from '@/visits/conversions'
import type { VisitKind } from '@/visits/kind'
import { recentSigns } from '@/visits/last-signs'
import { getDiabetesVisitRules } from '@/visits/rules/diabetes'
import { blankVisit, diabetesForm, getFollowupClass } from './form'

/**
 * Shared by the visit page and by the two pages in `turnsInto`, so a change here moves all three.
 */
const forms = '/pages/demo/fang'

export const diabetesVisit: VisitKind = {
  name: '糖尿病随访',
  page: `${forms}/diabetesVisit`,
  type: 2,
  form: diabetesForm,
  blank: blankVisit,
  rules: getDiabetesVisitRules,
  completeness: followUp2,
  measured: ['fasBdGluMg', 'posBdGluMg'],
  medication: 'diabatesFollowUpCurdrugstatList',
  medicineType: 'diabatesMedicineType',
  historyModule: 'diabetes',
  signature: 'residentSignaImg',
  convert: HbpToDm,
  afterConversion: getFollowupClass,
  // Prefills a visit from the resident's recent signs, renamed to the visit form's own keys:
  // `weight` becomes `currentWeight`. The defaults cover signs that are undefined, so the form
  // gets empty text instead.
  measuredLately(certNumId) {
    const { height = '', weight = '', bodyMassIndex: known = '' } = recentSigns(certNumId)
    // The index is calculated from the recent weight and height first, so that it matches the two
    // values beside it. The recorded index is used if the calculation gives an empty or zero
    // result.
    return { height, currentWeight: weight, currentBodMasIndx: bodyMassIndex(weight, height) || known }
  },
  archive: {
    key: 'tnbMindList',
    diseaseCode: '0203',
    blank: tnbItemData,
    // The diagnosis day opens the archive as its first visit date.
    opening: (diagnosed, { name }) => ({ dateOfFirstVisit: diagnosed, createName: name }),
    fromVisit: [
      ...['residentName', 'height', 'fasBdGluMg', 'posBdGluMg', 'glyHemo', 'diabatesType'],
      ['currentWeight', 'weight'],
      ['currentBodMasIndx', 'bodyMassIndex'],
      ['bloodPressure', 'systolicPress'],
      ['bloodPressureTwo', 'diastolicPress'],
      ['flupDocId', 'manaDoctorId'],
    ],
  },
  turnsInto: [
    { diseaseCode: '0202', name: '高血压随访', page: `${forms}/heightVisit` },
    { diseaseCode: '0204', name: '慢阻肺随访', page: `${forms}/copdVisit` },
  ],
  turnsIntoNothing: '居民没有高血压或慢阻肺，无法转换',
}
