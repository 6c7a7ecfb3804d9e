/** Defines routine COPD visits for the page that all kinds of visits share. */
import { blankCopdArchive, copdCompletenessKeys } from '@/records/copd'
import { DmToCopd, HbpToCopd } from '@/visits/conversions'
import { getVisitRecordKind, type VisitKind } from '@/visits/kind'
import { getCopdVisitRules } from './checks'
import { blankVisit, copdForm } from './form'

/**
 * Held as text because convert compares texts, so a type counts as equal whether it arrives as 2
 * or '2'.
 */
const DIABETES_VISIT_TYPE = String(getVisitRecordKind('diabetes').type)

/**
 * In `fromVisit`, a single name is used on both sides, and a pair gives the visit key before the
 * archive key.
 */
export const copdVisit: VisitKind = {
  name: 'copd',
  blank: blankVisit,
  completeness: copdCompletenessKeys,
  form: copdForm,
  rules: getCopdVisitRules,
  drugs: { list: 'copdFollowUpCurdrugstatList', type: 'medicationType' },
  storesInstitution: true,
  // Every source that isn't a diabetes visit goes to HbpToCopd, so a further source type needs its
  // own case here.
  convert: (source, settings) =>
    (String(source.type) === DIABETES_VISIT_TYPE ? DmToCopd : HbpToCopd)(source, settings),
  archive: {
    name: 'copdArchive',
    blank: blankCopdArchive,
    opening: (diagnosisDate, { name }) => ({ dateOfFirstVisit: diagnosisDate, createName: name }),
    fromVisit: [
      'residentName',
      'height',
      'lungFunction',
      'oxygenSaturation',
      'sixMinWalkDistance',
      'copdType',
      ['currentWeight', 'weight'],
      ['currentBodMasIndx', 'bodyMassIndex'],
      ['bloodPressure', 'systolicPress'],
      ['bloodPressureTwo', 'diastolicPress'],
      ['flupDocId', 'manaDoctorId'],
    ],
  },
  noConversionMessage: '居民没有高血压或糖尿病，无法转换',
}
