/** What a diabetes follow-up is, for the page that records visits of all kinds. */

import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { getBodyMassIndex } from '@/forms/measured/body-mass'
import { blankDiabetesArchive, diabetesCompletenessKeys } from '@/records/diabetes'
import { CopdToDm, HbpToDm } from '@/visits/conversions'
import { getVisitRecordKind, type VisitKind } from '@/visits/kind'
import { readRecentBodyMeasurements } from '@/visits/last-signs'
import { getDiabetesVisitRules } from './checks'
import { blankVisit, diabetesForm, getFollowupClass } from './form'

const COPD = String(getVisitRecordKind('copd').type)

/** Until the server's dictionary is there, the archive numbers the types in another way. */
const toArchiveType = (code: unknown) =>
  translateCodes(code, partten.sfCaseList, partten.sfTypeCaseList) || code

export const diabetesVisit: VisitKind = {
  name: 'diabetes',
  blank: blankVisit,
  completeness: diabetesCompletenessKeys,
  form: diabetesForm,
  rules: getDiabetesVisitRules,
  drugs: { list: 'diabatesFollowUpCurdrugstatList', type: 'diabatesMedicineType' },
  notesUnit: true,
  copiesLatest: true,
  classedBy: ['fasBdGluMg'],
  convert: (source, settings) => (String(source.type) === COPD ? CopdToDm : HbpToDm)(source, settings),
  afterConversion: getFollowupClass,
  measuredLately(certNumId) {
    const signs = readRecentBodyMeasurements(certNumId)
    if (!signs) return undefined
    const { height, weight, bodyMassIndex: known } = signs.record
    const currentBodMasIndx = getBodyMassIndex(weight, height) || known
    return { record: { height, currentWeight: weight, currentBodMasIndx }, day: signs.day }
  },
  archive: {
    name: 'diabetesArchive',
    blank: blankDiabetesArchive,
    opening: (diagnosed, { name }) => ({ dateOfFirstVisit: diagnosed, createName: name }),
    fromVisit: [
      'residentName',
      'height',
      'fasBdGluMg',
      'posBdGluMg',
      'glyHemo',
      ['diabatesType', 'diabatesType', toArchiveType],
      ['currentWeight', 'weight'],
      ['currentBodMasIndx', 'bodyMassIndex'],
      ['bloodPressure', 'systolicPress'],
      ['bloodPressureTwo', 'diastolicPress'],
      ['flupDocId', 'manaDoctorId'],
    ],
  },
  turnsIntoNothing: '居民没有高血压或慢阻肺，无法转换',
}
