/** Defines diabetes visits for the page that all kinds of visits share. */

import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { getBodyMassIndex } from '@/forms/measurements/body-mass'
import { blankDiabetesArchive, diabetesCompletenessKeys } from '@/records/diabetes'
import { CopdToDm, HbpToDm } from '@/visits/conversions'
import { getVisitRecordKind, type VisitKind } from '@/visits/kind'
import { readRecentBodyMeasurements } from '@/visits/recent-measurements'
import { getDiabetesVisitRules } from './checks'
import { blankVisit, diabetesForm, getFollowupClass } from './form'

/**
 * Compared as text, because the type of a source may be a number or a text.
 */
const COPD_VISIT_TYPE = String(getVisitRecordKind('copd').type)

/**
 * Converts the diabetes type of a visit into the code of the special archive. The codes differ in the built-in lists,
 * but not in those from the server.
 */
const toArchiveDiabetesType = (code: unknown) =>
  translateCodes(code, partten.sfCaseList, partten.sfTypeCaseList) || code

/**
 * Connects the form, its rules and its blank record to the shared page. `classedBy` and
 * `afterConversion` belong together: the class follows from the fasting glucose, so it's worked
 * out again once a conversion has filled in the record. In `archive.fromVisit`, a plain name is
 * the same on both sides, a pair gives the visit's key and then the archive's, and a third element
 * converts the value.
 */
export const diabetesVisit: VisitKind = {
  name: 'diabetes',
  blank: blankVisit,
  completeness: diabetesCompletenessKeys,
  form: diabetesForm,
  rules: getDiabetesVisitRules,
  drugs: { list: 'diabatesFollowUpCurdrugstatList', type: 'diabatesMedicineType' },
  storesInstitution: true,
  copiesLatest: true,
  classedBy: ['fasBdGluMg'],
  // Any source that isn't a COPD visit is converted as a hypertension visit.
  convert: (source, settings) =>
    (String(source.type) === COPD_VISIT_TYPE ? CopdToDm : HbpToDm)(source, settings),
  afterConversion: getFollowupClass,
  // Renames the shared measurements to the keys of this form and keeps the day on which they were
  // taken.
  readRecentMeasurements(certNumId) {
    const measurements = readRecentBodyMeasurements(certNumId)
    if (!measurements) return undefined
    const { height, weight, bodyMassIndex: storedBodyMassIndex } = measurements.record
    // Prefers an index calculated from the weight and height, such as 22.49 for 65 kg and 170 cm,
    // over a stored 22. The stored one is used if the calculation gives nothing.
    const currentBodMasIndx = getBodyMassIndex(weight, height) || storedBodyMassIndex
    return { record: { height, currentWeight: weight, currentBodMasIndx }, day: measurements.day }
  },
  archive: {
    name: 'diabetesArchive',
    blank: blankDiabetesArchive,
    // A new archive takes the date of diagnosis as its `dateOfFirstVisit` and the user's name as
    // its creator.
    opening: (diagnosisDate, { name }) => ({ dateOfFirstVisit: diagnosisDate, createName: name }),
    fromVisit: [
      'residentName',
      'height',
      'fasBdGluMg',
      'posBdGluMg',
      'glyHemo',
      ['diabatesType', 'diabatesType', toArchiveDiabetesType],
      ['currentWeight', 'weight'],
      ['currentBodMasIndx', 'bodyMassIndex'],
      ['bloodPressure', 'systolicPress'],
      ['bloodPressureTwo', 'diastolicPress'],
      ['flupDocId', 'manaDoctorId'],
    ],
  },
  noConversionMessage: '居民没有高血压或慢阻肺，无法转换',
}
