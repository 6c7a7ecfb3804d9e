/*
 * Defines how constitution records are uploaded: the parts shared by examinations, plus the
 * endpoint, the damage check and the conversion that are specific to this kind.
 */
import { uploadChineseMedicineDataOnce } from '@/api/endpoints'
import { toRecords, toText } from '@/common/values'
import { parseExactJson } from '@/platform/exact-json'
import { getServerId, type StoredRecord } from '@/records/stored-record'
import { examinationUploadParts } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/** The server expects the advice codes as a comma-separated text. */
const toUploadItem = (row: StoredRecord): StoredRecord => ({
  ...row,
  healthineseMedicineResultList: toRecords(parseExactJson(toText(row.healthineseMedicineResultList))).map(
    ({ careInstruction, ...result }) => ({
      ...result,
      careInstruction: Array.isArray(careInstruction) ? careInstruction.join() : careInstruction,
    }),
  ),
})

/**
 * The shared parts are spread first, so that the members below take precedence.
 */
export const constitutionUpload: UploadKind = {
  ...examinationUploadParts,
  send: uploadChineseMedicineDataOnce,
  list: 'chineseMedicineList',
  // An empty result column doesn't count as damaged, but a text that doesn't parse to a list does.
  isDamaged: ({ healthineseMedicineResultList: results }) =>
    !!results && !Array.isArray(parseExactJson(toText(results))),
  toItem: toUploadItem,
  // Without a server ID, returns no changes, so that the record's ID isn't replaced with the text
  // "undefined".
  takeOver: ({ id }) => {
    const serverId = getServerId({ id })
    return serverId === undefined ? {} : { id: String(serverId) }
  },
}
