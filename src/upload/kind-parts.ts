/** What the `upload.ts` of the modules are made of. */
import { isBlank, isRecord, toRecords, toText } from '@/common/values'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { buildFollowUpBusinessKey, buildProfileBusinessKey } from './answers/pairing'
import type { UploadKind, UploadRow } from './types'

export const byResident: UploadKind['keyOf'] = ({ certNumId }) => buildProfileBusinessKey(certNumId)

export const byResidentAndDay: UploadKind['keyOf'] = ({ certNumId, followupDate }) =>
  buildFollowUpBusinessKey(certNumId, followupDate)

/** For servers on which only "0" says that the record is there, and "1" that it isn't. */
export const readResultByCode: UploadKind['readResult'] = (result) =>
  ['0', '1'].includes(String(result.code)) ? result : {}

/**
 * For check-ups and constitution records. They come with the device's identifier until the server has given them one, so
 * it recognises what comes twice.
 */
export const examinationParts = {
  beside: ({ inputter }) => ({ deviceId: '', ...(inputter && { uploadDoctor: inputter.inputterId }) }),
  keyOf: byResident,
  keepsOrder: true,
  readResult: readResultByCode,
  ifUnanswered: 'send-again',
  words: { counts: (success, fail) => `成功: ${success} 条,失败: ${fail} 条` },
} as const satisfies Partial<UploadKind>

const areNumbers = (list: readonly unknown[]) =>
  list.length > 0 && list.every((item) => typeof item === 'number')

/** Whether the given value has the shape of the known one. Servers mix up objects, lists and texts. */
function canReplace(known: unknown, given: unknown): boolean {
  if (!Array.isArray(given)) return !Array.isArray(known) && (!isRecord(given) || isRecord(known))
  if (isBlank(known)) return given.every(isRecord) || areNumbers(given)
  return Array.isArray(known) && (areNumbers(known) ? areNumbers(given) : given.every(isRecord))
}

/** Those that say something: an empty value never takes the place of a known one. */
export const pickNonEmpty = (
  record: StoredRecord,
  fields: readonly string[],
  known: StoredRecord = {},
): StoredRecord =>
  Object.fromEntries(
    fields
      .map((field) => [field, record[field]] as const)
      .filter(([field, value]) => !isBlank(value) && canReplace(known[field], value)),
  )

/** What the server gives a record, and who entered it there. A refusal says nothing about that. */
export const copyServerFields =
  (...fields: string[]): UploadKind['takeOver'] =>
  (server, { form }, isRefused) =>
    pickNonEmpty(server, isRefused ? fields : [...fields, 'inputter', 'inputterId'], form)

/** What the server gives a routine visit for a disease, also to the drugs in this list. */
export const copyServerVisitFields = (drugs: string): UploadKind['takeOver'] =>
  copyServerFields('id', 'versionNo', 'examNum', 'visitId', 'addFollowUpTimes', 'followupType', drugs)

/** The server keeps a drug until it hears that it is gone. So a visit notes those that it had before. */
export function addRemovedDrugIds(
  drugs: string,
  visit: StoredRecord,
  earlier: StoredRecord = {},
): StoredRecord {
  const own = toRecords(visit[drugs]).map(({ medicineId }) => toText(medicineId))
  const noted = toText(visit.removeMedicineRecordIds)
  const gone = toRecords(earlier[drugs])
    .map(({ medicineId }) => toText(medicineId))
    .filter((id) => id && !own.includes(id) && !noted.split(',').includes(id))
  return { ...visit, removeMedicineRecordIds: noted + gone.map((id) => `${id},`).join('') }
}

/** A doctor may have removed a drug before the device knew what the server calls it. */
export const withRemovedDrugs =
  (drugs: string): UploadKind['toItem'] =>
  (visit, { serverData }) =>
    addRemovedDrugIds(drugs, visit, parseRecord(serverData))

/**
 * With what its row knows. The servers for COPD give devices no records back, so only the device's own identifier
 * tells them that a record comes for the second time.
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

export const omitMetadata = (record: StoredRecord, ...others: string[]): StoredRecord =>
  Object.fromEntries(
    Object.entries(record).filter(([field]) => !BOOKKEEPING.includes(field) && !others.includes(field)),
  )
