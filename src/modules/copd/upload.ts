import { uploadCopdFollowUp } from '@/api/endpoints'
import { toRecords } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { byResidentAndDay, copyServerVisitFields, omitMetadata, withRowIdentity } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const activityText = ({ dqdydLow, dqdydMid, dqdydHigh }: StoredRecord): string =>
  [
    dqdydLow && `低强度:${dqdydLow}分钟/周`,
    dqdydMid && `中强度:${dqdydMid}分钟/周`,
    dqdydHigh && `高强度:${dqdydHigh}分钟/周`,
  ]
    .filter(Boolean)
    .join()

const toDrug = (drug: StoredRecord): StoredRecord =>
  omitMetadata(
    {
      ...drug,
      drugNames: drug.drugName,
      everyDayTime: drug.drugFreq,
      oneDosage: drug.singleDose,
      medicineUnit: drug.unit,
    },
    'visitId',
    'medicationType',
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
  const item = {
    ...visit,
    dqdyd: activityText(visit) || visit.dqdyd,
    hxyyblfy: Array.isArray(visit.hxyyblfy) ? visit.hxyyblfy.join() : visit.hxyyblfy,
    copdDrugList: toRecords(visit.copdFollowUpCurdrugstatList).map(toDrug),
    dietaryList: toRecords(visit.dietaryList).map(toFood),
    ...removedDrugs(visit),
    visitDoctor: visit.flupDocId || visit.flupDoc,
  }
  return omitMetadata(item, 'empiId', 'infoNum', 'visitId')
}

export const copdUpload: UploadKind = {
  send: uploadCopdFollowUp,
  list: 'data',
  toItem: (visit, row) => mapCopdFollowUpUploadData(withRowIdentity(visit, row)),
  keyOf: byResidentAndDay,
  ifUnanswered: 'send-again',
  takeOver: copyServerVisitFields('copdFollowUpCurdrugstatList'),
}
