/*
 * Turns a stored COPD visit into the item that is sent to the server. `toItem` first adds the
 * identity of the row, then the mapping renames drugs, reduces foods to five keys, and flattens or
 * splits lists. The exported object combines this with the send function and the hooks for the day
 * key and for values taken over from the server.
 */
import { uploadCopdFollowUp } from '@/api/endpoints'
import { toRecords } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { copyServerVisitFields, getResidentDayKey, omitMetadata, withRowIdentity } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/**
 * Leaves out levels without minutes and joins the rest with commas: 30 low, 0 medium and 20 high
 * give “低强度:30分钟/周,高强度:20分钟/周”. Without any minutes the result is '', which makes the caller keep
 * the stored `dqdyd`.
 */
const formatWeeklyActivity = ({ dqdydLow, dqdydMid, dqdydHigh }: StoredRecord): string =>
  [
    dqdydLow && `低强度:${dqdydLow}分钟/周`,
    dqdydMid && `中强度:${dqdydMid}分钟/周`,
    dqdydHigh && `高强度:${dqdydHigh}分钟/周`,
  ]
    .filter(Boolean)
    .join()

/**
 * The spread keeps the original names, so the new ones are added beside them.
 */
const toServerDrug = (drug: StoredRecord): StoredRecord =>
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

/**
 * Builds a new object from five keys, so whatever else a food record holds isn't sent.
 */
const toServerFood = ({ foodName, frequency, amount, unit, description }: StoredRecord): StoredRecord => ({
  foodName,
  frequency,
  amount,
  unit,
  description,
})

/** Returns the IDs of removed drugs as the server expects them for COPD: as a list, or undefined if there are none. */
function splitRemovedDrugIds({ removeMedicineRecordIds: ids }: StoredRecord): StoredRecord {
  // A missing value becomes [''] and the filter empties it; '3,,5' becomes ['3', '5'].
  const idList = (Array.isArray(ids) ? ids : String(ids ?? '').split(',')).filter(Boolean)
  return { removeMedicineRecordIds: idList.length ? idList : undefined }
}

/** Converts the visit to the format that the server expects for COPD. */
function mapCopdFollowUpUploadData(visit: StoredRecord): StoredRecord {
  // The visit is spread first, because the properties after it must replace its own. An undefined
  // `removeMedicineRecordIds` also replaces the stored value this way.
  const item = {
    ...visit,
    dqdyd: formatWeeklyActivity(visit) || visit.dqdyd,
    hxyyblfy: Array.isArray(visit.hxyyblfy) ? visit.hxyyblfy.join() : visit.hxyyblfy,
    copdDrugList: toRecords(visit.copdFollowUpCurdrugstatList).map(toServerDrug),
    dietaryList: toRecords(visit.dietaryList).map(toServerFood),
    ...splitRemovedDrugIds(visit),
    visitDoctor: visit.flupDocId || visit.flupDoc,
  }
  return omitMetadata(item, 'empiId', 'infoNum', 'visitId')
}

export const copdVisitUpload: UploadKind = {
  send: uploadCopdFollowUp,
  list: 'data',
  toItem: (visit, row) => mapCopdFollowUpUploadData(withRowIdentity(visit, row)),
  keyOf: getResidentDayKey,
  ifUnanswered: 'send-again',
  takeOver: copyServerVisitFields('copdFollowUpCurdrugstatList'),
}
