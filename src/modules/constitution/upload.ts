import { uploadChineseMedicineDataOnce } from '@/api/endpoints'
import { recordsOf, text } from '@/common/values'
import { parseExactly } from '@/platform/exact-json'
import { readServerId, type StoredRecord } from '@/records/stored'
import { examinationParts } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/** The server wants the chosen advice as one text. */
const toItem = (row: StoredRecord): StoredRecord => ({
  ...row,
  healthineseMedicineResultList: recordsOf(parseExactly(text(row.healthineseMedicineResultList))).map(
    ({ careInstruction, ...result }) => ({
      ...result,
      careInstruction: Array.isArray(careInstruction) ? careInstruction.join() : careInstruction,
    }),
  ),
})

export const constitutionUpload: UploadKind = {
  ...examinationParts,
  send: uploadChineseMedicineDataOnce,
  list: 'chineseMedicineList',
  isDamaged: ({ healthineseMedicineResultList: results }) =>
    !!results && !Array.isArray(parseExactly(text(results))),
  toItem,
  takeOver: ({ id }) => {
    const given = readServerId({ id })
    return given === undefined ? {} : { id: String(given) }
  },
}
