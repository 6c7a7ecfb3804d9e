import { uploadChineseMedicineDataOnce } from '@/api/endpoints'
import { recordsOf, text } from '@/common/values'
import { parseExactly } from '@/platform/exact-json'
import { readServerId, type StoredRecord } from '@/records/stored'
import { byResident, toldByCode } from '@/upload/kind-parts'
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
  send: uploadChineseMedicineDataOnce,
  list: 'chineseMedicineList',
  beside: ({ inputter }) => ({ deviceId: '', ...(inputter && { uploadDoctor: inputter.inputterId }) }),
  isDamaged: ({ healthineseMedicineResultList: results }) =>
    !!results && !Array.isArray(parseExactly(text(results))),
  toItem,
  keyOf: byResident,
  keepsOrder: true,
  // It comes with the device's identifier until the server has given it one.
  ifUnanswered: 'send-again',
  readResult: toldByCode,
  takeOver: ({ id }) => {
    const given = readServerId({ id })
    return given === undefined ? {} : { id: String(given) }
  },
  words: { counts: (success, fail) => `成功: ${success} 条,失败: ${fail} 条` },
}
