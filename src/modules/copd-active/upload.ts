import { uploadCopdFollowUpActive } from '@/api/endpoints'
import { toRecords } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { byResidentAndDay, copyServerFields, omitMetadata, withRowIdentity } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'
import { NOT_APPLICABLE } from './options'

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

const toActiveDrug = (drug: StoredRecord): StoredRecord =>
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

/** The server would take a row that was added and left empty for a drug. */
const isWritten = ({ drugNames, everyDayTime, oneDosage }: StoredRecord): boolean =>
  [drugNames, everyDayTime, oneDosage].some(Boolean)

/** The form of an active visit uses the server's names already. */
function mapCopdActiveFollowUpUploadData(visit: StoredRecord): StoredRecord {
  const isMissing = (field: string) => visit[field] === NOT_APPLICABLE
  const item = {
    ...Object.fromEntries(ACTIVE_FIELDS.map((field) => [field, ''])),
    ...visit,
    ...(isMissing('heartRate') && { heartRate: '', heartRateText: NOT_APPLICABLE }),
    ...(isMissing('sp') && { sp: '', spText: NOT_APPLICABLE }),
    copdDrugList: toRecords(visit.copdDrugList).map(toActiveDrug).filter(isWritten),
    residentName: visit.residentName || '',
    certNumId: visit.certNumId || '',
    inputter: visit.inputter || '',
    inputterId: visit.inputterId || '',
  }
  return omitMetadata(item, 'empiId', 'infoNum', 'visitId', ...OF_THE_FORM)
}

export const copdActiveUpload: UploadKind = {
  send: uploadCopdFollowUpActive,
  list: 'data',
  toItem: (visit, row) => mapCopdActiveFollowUpUploadData(withRowIdentity(visit, row)),
  keyOf: byResidentAndDay,
  // A resident can have several on one day.
  keepsOrder: true,
  ifUnanswered: 'send-again',
  takeOver: copyServerFields('id', 'visitId', 'copdDrugList'),
}
