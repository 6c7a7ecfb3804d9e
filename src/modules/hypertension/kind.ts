/** Defines hypertension visits for the page that all kinds of visits share. */
import {
  blankHypertensionArchive,
  blankHypertensionVisit,
  hypertensionCompletenessKeys,
} from '@/records/hypertension'
import { DmToHbp } from '@/visits/conversions'
import type { VisitKind } from '@/visits/kind'
import { saveBodyMeasurements } from '@/visits/recent-measurements'
import { getHeightVisitRules } from './checks'
import { getFollowupClass, hypertensionForm } from './form'

/**
 * Key names tie this object to the form and the rules: the drug list and the two pressure keys
 * must stay the same in all of them. After a conversion the class is determined again from the
 * pressure.
 */
export const hypertensionVisit: VisitKind = {
  name: 'hypertension',
  blank: blankHypertensionVisit,
  completeness: hypertensionCompletenessKeys,
  form: hypertensionForm,
  rules: getHeightVisitRules,
  drugs: { list: 'hyptensFollowUpCurdrugstatList', type: 'hyptensMedicineType' },
  storesInstitution: true,
  copiesLatest: true,
  classedBy: ['systolicPress', 'diastolicPress'],
  convert: DmToHbp,
  afterConversion: getFollowupClass,
  afterSave: saveBodyMeasurements,
  archive: {
    name: 'hypertensionArchive',
    blank: blankHypertensionArchive,
    // Only starting values: changes that the doctor makes to them survive later saves of the
    // visit, whereas a pressure listed in fromVisit follows the visit.
    opening: (diagnosisDate, { doctorNo }) => ({
      checkoutSrc: '1',
      viability: '1',
      clinicAddress: '1',
      clinicalDate: diagnosisDate,
      respDocId: doctorNo,
    }),
    fromVisit: ['residentName', 'systolicPress', 'diastolicPress', 'height', 'weight', 'bodyMassIndex'],
  },
  noConversionMessage: '居民没有糖尿病或慢阻肺，无法转换',
}
