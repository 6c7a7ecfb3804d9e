/** Defines active COPD visits for the page that all kinds of visits share. */
import { partten } from '@/dictionary'
import { translateCodes } from '@/forms/codes'
import { blankCopdArchive } from '@/records/copd'
import type { VisitKind } from '@/visits/kind'
import { copdActiveVisitRules } from './checks'
import { addMissingAnswers, blankVisit, copdActiveVisitForm, createEmptyDetails } from './form'
import { visitWayList } from './options'

export const copdActiveVisit: VisitKind = {
  name: 'copdActive',
  blank: blankVisit,
  completeness: [],
  form: copdActiveVisitForm,
  // The rules are the same for every visit. Conditions belong to the form, where a hidden field
  // such as `hospDay` isn't required.
  rules: () => copdActiveVisitRules,
  unscheduled: true,
  // The order matters: answers inferred from details must replace the default "no". A stored
  // `hospDay` of '3' without `isHosp` thus gives '1', while a stored answer wins over both.
  fromStored: (record) => ({ ...blankVisit, ...addMissingAnswers(record) }),
  // Empty details are spread after the record so that they replace leftovers of a "no". An
  // existing `visitId` is kept when saving again; otherwise the current time in milliseconds
  // becomes the ID.
  toStored({ followupDate, nextFlupDate, flupDocId, ...record }) {
    return {
      ...record,
      ...createEmptyDetails(record),
      visitDate: followupDate,
      nextDate: nextFlupDate,
      visitDoctor: flupDocId,
      visitId: record.visitId || String(Date.now()),
    }
  },
  archive: {
    name: 'copdArchive',
    blank: blankCopdArchive,
    opening: (diagnosisDate, { name }) => ({ dateOfFirstVisit: diagnosisDate, createName: name }),
    fromVisit: ['residentName', ['sp', 'oxygenSaturation'], ['flupDocId', 'manaDoctorId']],
  },
  noConversionMessage: '居民没有高血压或糖尿病，无法转换',
  /** Omits all other values, because their codes can mean something else in other kinds of visits. */
  prepareForConversion: ({ visitWay, residentName, certNumId, specPopClass, followupDate, ...visit }) => ({
    ...{ residentName, certNumId, specPopClass, followupDate },
    ...{ flupDoc: visit.flupDoc, flupDocId: visit.flupDocId, heartRate: visit.heartRate, sp: visit.sp },
    followupMeth: translateCodes(visitWay, visitWayList, partten.sfTypeList),
  }),
}
