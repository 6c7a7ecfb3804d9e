/*
 * Turns stored active COPD visits into the items of an upload. A visit passes through
 * withRowIdentity first, then gets empty texts for missing keys, server names for its drugs and a
 * separate text for values that can't be measured. Keys that only the form or the app needs are
 * dropped at the end.
 */
import { uploadCopdFollowUpActive } from '@/api/endpoints'
import { toRecords } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { copyServerFields, getResidentDayKey, omitMetadata, withRowIdentity } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { NOT_APPLICABLE_TEXT } from './options'

/**
 * Sent as empty texts when the visit lacks them. The visit is spread over these defaults, so its
 * own values win.
 */
const ALWAYS_SENT_KEYS = [
  'visitDate',
  'visitWay',
  'noVisitReason',
  'managerVisit',
  'hospDay',
  'symptoms',
  'symptomsDesc',
  'reliefDegree',
  'kczg',
  'wzsz',
  'heartRate',
  'sp',
  'betterment',
  'condWorsenCheck',
  'adSymptoms',
  'comorBidityFlag',
  'comorBidityDesc',
  'visitEvaluate',
  'nextDate',
  'visitDoctor',
]

/**
 * Omitted after the visit has been spread into the item, which would otherwise bring them back.
 */
const FORM_ONLY_KEYS = ['isHosp', 'isNewComorbidity', 'flupDoc']

/**
 * The server's name wins, then the other stored name, then an empty text. A drug with drugName "A"
 * and unit "mg" gets drugNames "A" and medicineUnit "mg", and keeps the old keys as well.
 */
const toServerDrug = (drug: StoredRecord): StoredRecord =>
  omitMetadata(
    {
      ...drug,
      drugNames: drug.drugNames || drug.drugName || '',
      everyDayTime: drug.everyDayTime || drug.drugFreq || '',
      oneDosage: drug.oneDosage || drug.singleDose || '',
      medicineUnit: drug.medicineUnit || drug.unit || '',
      medicationType: drug.medicationType || drug.type || '',
    },
    'visitId',
    'id',
  )

/** Empty rows aren't sent, because the server would store them as drugs. */
const isDrugFilledIn = ({ drugNames, everyDayTime, oneDosage }: StoredRecord): boolean =>
  [drugNames, everyDayTime, oneDosage].some(Boolean)

function mapCopdActiveFollowUpUploadData(visit: StoredRecord): StoredRecord {
  const isNotApplicable = (field: string) => visit[field] === NOT_APPLICABLE_TEXT
  // Later spreads override earlier ones, so a heartRate of 不适用 leaves as an empty heartRate plus
  // heartRateText 不适用. Drugs are renamed before they are filtered, because the filter reads only
  // the new names and would drop a row that has just drugName.
  const item = {
    ...Object.fromEntries(ALWAYS_SENT_KEYS.map((field) => [field, ''])),
    ...visit,
    ...(isNotApplicable('heartRate') && { heartRate: '', heartRateText: NOT_APPLICABLE_TEXT }),
    ...(isNotApplicable('sp') && { sp: '', spText: NOT_APPLICABLE_TEXT }),
    copdDrugList: toRecords(visit.copdDrugList).map(toServerDrug).filter(isDrugFilledIn),
    residentName: visit.residentName || '',
    certNumId: visit.certNumId || '',
    inputter: visit.inputter || '',
    inputterId: visit.inputterId || '',
  }
  return omitMetadata(item, 'empiId', 'infoNum', 'visitId', ...FORM_ONLY_KEYS)
}

export const copdActiveVisitUpload: UploadKind = {
  send: uploadCopdFollowUpActive,
  list: 'data',
  toItem: (visit, row) => mapCopdActiveFollowUpUploadData(withRowIdentity(visit, row)),
  keyOf: getResidentDayKey,
  // A resident can have several visits on one day, so their results are matched by position.
  keepsOrder: true,
  ifUnanswered: 'send-again',
  takeOver: copyServerFields('id', 'visitId', 'copdDrugList'),
}
