/** Building blocks for the `upload.ts` files of the modules. */
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { buildFollowUpBusinessKey, buildProfileBusinessKey } from './results/pairing'
import type { UploadKind, UploadRow } from './types'

export const getResidentKey: UploadKind['keyOf'] = ({ certNumId }) => buildProfileBusinessKey(certNumId)

export const getResidentDayKey: UploadKind['keyOf'] = ({ certNumId, followupDate }) =>
  buildFollowUpBusinessKey(certNumId, followupDate)

/**
 * Reads results in which the code "0" accepts a record and "1" refuses it. A result with another code counts as missing.
 */
export const readResultByCode: UploadKind['readResult'] = (result) =>
  ['0', '1'].includes(String(result.code)) ? result : {}

/**
 * Shared by check-ups and constitution records. Until the server assigns an identifier, they are sent with the one from
 * this device, so that the server recognises a repeated upload.
 */
export const examinationUploadParts = {
  beside: ({ inputter }) => ({ deviceId: '', ...(inputter && { uploadDoctor: inputter.inputterId }) }),
  keyOf: getResidentKey,
  keepsOrder: true,
  readResult: readResultByCode,
  ifUnanswered: 'send-again',
  words: { counts: (success, fail) => `成功: ${success} 条,失败: ${fail} 条` },
} as const satisfies Partial<UploadKind>

const isNumberList = (list: readonly unknown[]) =>
  list.length > 0 && list.every((item) => typeof item === 'number')

/** Compares only the types, because some servers return a text instead of a list, or the other way round. */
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
export const pickUsableValues = (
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
  (serverRecord, { form }, isRefused) =>
    pickUsableValues(serverRecord, isRefused ? fields : [...fields, 'inputter', 'inputterId'], form)

/** Takes over what the server assigns to a routine visit, such as the identifiers of its drugs. */
export const copyServerVisitFields = (drugsKey: string): UploadKind['takeOver'] =>
  copyServerFields('id', 'versionNo', 'examNum', 'visitId', 'addFollowUpTimes', 'followupType', drugsKey)

/**
 * Adds the identifiers of drugs that were removed since the earlier version to `removeMedicineRecordIds`. The server
 * deletes only those drugs.
 */
export function addRemovedDrugIds(
  drugsKey: string,
  visit: StoredRecord,
  earlierVisit: StoredRecord = {},
): StoredRecord {
  const currentIds = toRecords(visit[drugsKey]).map(({ medicineId }) => toText(medicineId))
  const removedIdsText = toText(visit.removeMedicineRecordIds)
  const newlyRemovedIds = toRecords(earlierVisit[drugsKey])
    .map(({ medicineId }) => toText(medicineId))
    .filter((id) => id && !currentIds.includes(id) && !removedIdsText.split(',').includes(id))
  return {
    ...visit,
    removeMedicineRecordIds: removedIdsText + newlyRemovedIds.map((id) => `${id},`).join(''),
  }
}

/**
 * Adds the identifiers of drugs that only the last server record has. If the doctor removed a drug before the device
 * received its identifier, the save couldn't add it.
 */
export const withRemovedDrugIds =
  (drugsKey: string): UploadKind['toItem'] =>
  (visit, { serverData }) =>
    addRemovedDrugIds(drugsKey, visit, parseRecord(serverData))

/**
 * Fills in row ID, name and ID number from the row. COPD records can't be downloaded, so only the row ID lets the server
 * recognise a repeated upload.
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
