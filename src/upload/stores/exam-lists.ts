/** The stored lists of urine tests and ECG records. Entries stay there after the server has accepted them. */
import { isBlank, toText } from '@/common/values'
import { type ExamEntry, type ExamListKey, getExamRecord, readExams, updateExams } from '@/database/exams'
import { readExamPicture } from '@/records/exam-pictures'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, isFailItem } from '../results/results'
import type { RecordStore, UploadRow } from '../types'

export function createExamStore(key: ExamListKey): RecordStore {
  const getExamNumber = ({ barcodeNum }: ExamEntry) => toText(barcodeNum)
  // `id` and `uploadStatus` come last, so they replace fields of the same name from the entry or
  // its record.
  const toUploadRow = (entry: ExamEntry): UploadRow => ({
    ...entry,
    ...getExamRecord(key, entry),
    id: getExamNumber(entry),
    uploadStatus: entry.statusName,
  })

  const readExamsWithStatus = (status: string) =>
    readExams(key).filter(({ statusName }) => statusName === status)

  return {
    countWaiting: async () => readExamsWithStatus('未上传').length,

    findRefused: async () => readExamsWithStatus('上传失败').map(getExamNumber),

    async read(ids) {
      const entries = readExams(key).filter((entry) => ids.some((id) => String(id) === getExamNumber(entry)))
      return Promise.all(
        entries.map(async (entry) => {
          // The row keeps the stored `pictPath`, because `write` later compares it with the entry.
          // Only the form gets the picture that was read.
          const row = toUploadRow(entry)
          const record = getExamRecord(key, entry)
          if (isBlank(record.pictPath)) return { row, form: record }
          // An unreadable picture holds back only its own record.
          const pictPath = await readExamPicture(record.pictPath).catch(() => undefined)
          return { row, form: pictPath ? { ...record, pictPath } : undefined }
        }),
      )
    },

    async setReasons(rows) {
      const reasonsById = new Map(rows.map(({ row, reason }) => [String(row.id), reason]))
      updateExams(key, (entry) => {
        const reason = reasonsById.get(getExamNumber(entry))
        // Compares with `undefined`, so that an empty reason still replaces an earlier one.
        return reason === undefined ? entry : { ...entry, reason }
      })
    },

    /** Entries that were edited after they were sent stay unsent. */
    async write(_kind, results) {
      const resultsById = new Map(
        results.map((matchedResult) => [String(matchedResult.sent.id), matchedResult]),
      )
      updateExams(key, (entry) => {
        const matchedResult = resultsById.get(getExamNumber(entry))
        // Rebuilds the row from the entry as it is now and compares it with the one that was sent.
        // `reason` is blanked on both sides, since `setReasons` may have changed it meanwhile. A
        // changed `statusName` does count as a difference, through `uploadStatus`.
        if (
          !matchedResult ||
          !deepEqual({ ...matchedResult.sent.row, reason: '' }, { ...toUploadRow(entry), reason: '' })
        )
          return entry
        const isRefused = isFailItem(matchedResult.result)
        // A refused entry goes from '未上传' to '上传失败', so `countWaiting` drops it and `findRefused`
        // lists it. Acceptance clears the reason of an earlier refusal.
        return {
          ...entry,
          statusName: isRefused ? '上传失败' : '已上传',
          reason: isRefused ? extractUploadFailMsg(matchedResult.result) : '',
        }
      })
      // Refusals are recorded in the entries themselves, so no failed rows are returned.
      return []
    },
  }
}
