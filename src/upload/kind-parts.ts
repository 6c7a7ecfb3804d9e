/** Building blocks for the `upload.ts` files of the modules. */
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { buildFollowUpBusinessKey, buildProfileBusinessKey } from './answers/pairing'
import type { UploadKind, UploadRow } from './types'

export const byResident: UploadKind['keyOf'] = ({ certNumId }) => buildProfileBusinessKey(certNumId)

export const byResidentAndDay: UploadKind['keyOf'] = ({ certNumId, followupDate }) =>
  buildFollowUpBusinessKey(certNumId, followupDate)

/** For servers that accept a record with the code "0" and refuse it with "1". Other codes say nothing about it. */
export const readResultByCode: UploadKind['readResult'] = (result) =>
  ['0', '1'].includes(String(result.code)) ? result : {}

/**
 * Shared by check-ups and constitution records. They are sent with the device's identifier until the server assigns one,
 * so the server recognises a repeated upload.
 */
export const examinationParts = {
  beside: ({ inputter }) => ({ deviceId: '', ...(inputter && { uploadDoctor: inputter.inputterId }) }),
  keyOf: byResident,
  keepsOrder: true,
  readResult: readResultByCode,
  ifUnanswered: 'send-again',
  words: { counts: (success, fail) => `成功: ${success} 条,失败: ${fail} 条` },
} as const satisfies Partial<UploadKind>

const isNumberList = (list: readonly unknown[]) =>
  list.length > 0 && list.every((item) => typeof item === 'number')

/** Rejects lists and objects where the stored value isn't one, because servers mix them up with texts. */
function canReplace(storedValue: unknown, newValue: unknown): boolean {
  if (!Array.isArray(newValue))
    return !Array.isArray(storedValue) && (!isRecord(newValue) || isRecord(storedValue))
  if (isBlank(storedValue)) return newValue.every(isRecord) || isNumberList(newValue)
  return (
    Array.isArray(storedValue) &&
    (isNumberList(storedValue) ? isNumberList(newValue) : newValue.every(isRecord))
  )
}

/** Leaves out values that are empty or of a wrong type, so that they never overwrite stored ones. */
export const pickNonEmpty = (
  record: StoredRecord,
  fields: readonly string[],
  storedRecord: StoredRecord = {},
): StoredRecord =>
  Object.fromEntries(
    fields
      .map((field) => [field, record[field]] as const)
      .filter(([field, value]) => !isBlank(value) && canReplace(storedRecord[field], value)),
  )

/** Takes over these fields from the server's version and, unless the record was refused, its inputter. */
export const copyServerFields =
  (...fields: string[]): UploadKind['takeOver'] =>
  (server, { form }, isRefused) =>
    pickNonEmpty(server, isRefused ? fields : [...fields, 'inputter', 'inputterId'], form)

/** Takes over what the server assigns to a routine visit. It also gives the drugs identifiers. */
export const copyServerVisitFields = (drugsKey: string): UploadKind['takeOver'] =>
  copyServerFields('id', 'versionNo', 'examNum', 'visitId', 'addFollowUpTimes', 'followupType', drugsKey)

/** Adds drugs removed since the earlier version to `removeMedicineRecordIds`, because the server keeps all others. */
export function addRemovedDrugIds(
  drugsKey: string,
  visit: StoredRecord,
  earlierVisit: StoredRecord = {},
): StoredRecord {
  const currentIds = toRecords(visit[drugsKey]).map(({ medicineId }) => toText(medicineId))
  const recordedIds = toText(visit.removeMedicineRecordIds)
  const newlyRemovedIds = toRecords(earlierVisit[drugsKey])
    .map(({ medicineId }) => toText(medicineId))
    .filter((id) => id && !currentIds.includes(id) && !recordedIds.split(',').includes(id))
  return { ...visit, removeMedicineRecordIds: recordedIds + newlyRemovedIds.map((id) => `${id},`).join('') }
}

/** Compares with the last server record, because a drug may be removed before the device has received its identifier. */
export const withRemovedDrugs =
  (drugsKey: string): UploadKind['toItem'] =>
  (visit, { serverData }) =>
    addRemovedDrugIds(drugsKey, visit, parseRecord(serverData))

/**
 * Fills in identifier, name and ID number from the row. The COPD servers return no records, so they recognise a repeated
 * upload only by the device's identifier.
 */
export const withRowIdentity = (
  form: StoredRecord,
  { id, residentName, certNumId }: UploadRow,
): StoredRecord => ({
  ...form,
  id: form.id || id,
  residentName: form.residentName || residentName,
  certNumId: form.certNumId || certNumId,
})

/** Keys that only the server writes, so they aren't sent. */
const METADATA_KEYS = [
  'createUser',
  'createDept',
  'createTime',
  'updateUser',
  'updateTime',
  'status',
  'isDeleted',
  'tenantId',
]

export const omitMetadata = (record: StoredRecord, ...otherKeys: string[]): StoredRecord =>
  Object.fromEntries(
    Object.entries(record).filter(([field]) => !METADATA_KEYS.includes(field) && !otherKeys.includes(field)),
  )
