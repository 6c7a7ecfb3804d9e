import { uploadCopdFollowUp, uploadCopdFollowUpActive } from '@/api/endpoints'
import { recordsOf } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import type { UploadKind } from '../types'
import { byResidentAndDay, takeFields, takeVisitFields, withRow } from './common'

/** What the server keeps for itself and doesn't want back. */
const BOOKKEEPING = [
  'createUser',
  'createDept',
  'createTime',
  'updateUser',
  'updateTime',
  'status',
  'isDeleted',
  'tenantId',
]

const without = (record: StoredRecord, fields: readonly string[]): StoredRecord =>
  Object.fromEntries(Object.entries(record).filter(([field]) => !fields.includes(field)))

const toVisit = (visit: StoredRecord) => without(visit, [...BOOKKEEPING, 'empiId', 'infoNum', 'visitId'])

const activityText = ({ dqdydLow, dqdydMid, dqdydHigh }: StoredRecord): string =>
  [
    dqdydLow && `低强度:${dqdydLow}分钟/周`,
    dqdydMid && `中强度:${dqdydMid}分钟/周`,
    dqdydHigh && `高强度:${dqdydHigh}分钟/周`,
  ]
    .filter(Boolean)
    .join()

const toDrug = (drug: StoredRecord): StoredRecord =>
  without(
    {
      ...drug,
      drugNames: drug.drugName,
      everyDayTime: drug.drugFreq,
      oneDosage: drug.singleDose,
      medicineUnit: drug.unit,
    },
    [...BOOKKEEPING, 'visitId', 'medicationType'],
  )

const toFood = ({ foodName, frequency, amount, unit, description }: StoredRecord): StoredRecord => ({
  foodName,
  frequency,
  amount,
  unit,
  description,
})

/** Of this kind of visit the server takes the drugs that were removed as a list, if there are any. */
function removedDrugs({ removeMedicineRecordIds: ids }: StoredRecord): StoredRecord {
  const list = (Array.isArray(ids) ? ids : String(ids ?? '').split(',')).filter(Boolean)
  return { removeMedicineRecordIds: list.length ? list : undefined }
}

/** The server has names of its own for what the form of a routine visit calls as other visits do. */
function mapCopdFollowUpUploadData(visit: StoredRecord): StoredRecord {
  return toVisit({
    ...visit,
    dqdyd: activityText(visit) || visit.dqdyd,
    hxyyblfy: Array.isArray(visit.hxyyblfy) ? visit.hxyyblfy.join() : visit.hxyyblfy,
    copdDrugList: recordsOf(visit.copdFollowUpCurdrugstatList).map(toDrug),
    dietaryList: recordsOf(visit.dietaryList).map(toFood),
    ...removedDrugs(visit),
    visitDoctor: visit.flupDocId || visit.flupDoc,
  })
}

const ACTIVE_FIELDS = [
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

/** What only the form needs: whether there was a stay or a new disease, and who the doctor is in words. */
const OF_THE_FORM = ['isHosp', 'isNewComorbidity', 'flupDoc']

const NOT_APPLICABLE = '不适用'

const toActiveDrug = (drug: StoredRecord): StoredRecord =>
  without(
    {
      ...drug,
      drugNames: drug.drugNames || drug.drugName || '',
      everyDayTime: drug.everyDayTime || drug.drugFreq || '',
      oneDosage: drug.oneDosage || drug.singleDose || '',
      medicineUnit: drug.medicineUnit || drug.unit || '',
      medicationType: drug.medicationType || drug.type || '',
    },
    [...BOOKKEEPING, 'visitId', 'id'],
  )

/** The form of an active visit uses the server's names already. */
function mapCopdActiveFollowUpUploadData(visit: StoredRecord): StoredRecord {
  const isMissing = (field: string) => visit[field] === NOT_APPLICABLE
  return toVisit({
    ...Object.fromEntries(ACTIVE_FIELDS.map((field) => [field, ''])),
    ...without(visit, OF_THE_FORM),
    ...(isMissing('heartRate') && { heartRate: '', heartRateText: NOT_APPLICABLE }),
    ...(isMissing('sp') && { sp: '', spText: NOT_APPLICABLE }),
    copdDrugList: recordsOf(visit.copdDrugList).map(toActiveDrug),
    residentName: visit.residentName || '',
    certNumId: visit.certNumId || '',
    inputter: visit.inputter || '',
    inputterId: visit.inputterId || '',
  })
}

export const copd: UploadKind = {
  send: uploadCopdFollowUp,
  list: 'data',
  toItem: (visit, row) => mapCopdFollowUpUploadData(withRow(visit, row)),
  keyOf: byResidentAndDay,
  ifUnanswered: 'send-again',
  takeOver: takeVisitFields('copdFollowUpCurdrugstatList'),
}

export const copdActive: UploadKind = {
  send: uploadCopdFollowUpActive,
  list: 'data',
  toItem: (visit, row) => mapCopdActiveFollowUpUploadData(withRow(visit, row)),
  keyOf: byResidentAndDay,
  // A resident can have several on one day.
  keepsOrder: true,
  ifUnanswered: 'send-again',
  takeOver: takeFields('id', 'visitId', 'copdDrugList'),
}
