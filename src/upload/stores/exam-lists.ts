/** Urine tests and ECG records stay in their lists in storage after the server has taken them. */
import { isBlank, toText } from '@/common/values'
import {
  type ExamEntry,
  type ExamListKey,
  getExamRecord,
  readExams,
  updateExams,
} from '@/database/exam-entries'
import { readExamPicture } from '@/records/exam-pictures'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, isFailItem } from '../answers/results'
import type { RecordStore, UploadRow } from '../types'

export function createExamStore(key: ExamListKey): RecordStore {
  const idOf = ({ barcodeNum }: ExamEntry) => toText(barcodeNum)
  const toRow = (entry: ExamEntry): UploadRow => ({
    ...entry,
    ...getExamRecord(key, entry),
    id: idOf(entry),
    uploadStatus: entry.statusName,
  })

  const withStatus = (status: string) => readExams(key).filter(({ statusName }) => statusName === status)

  return {
    countWaiting: async () => withStatus('未上传').length,

    findRefused: async () => withStatus('上传失败').map(idOf),

    async read(ids) {
      const entries = readExams(key).filter((entry) => ids.some((id) => String(id) === idOf(entry)))
      return Promise.all(
        entries.map(async (entry) => {
          const row = toRow(entry)
          const record = getExamRecord(key, entry)
          if (isBlank(record.pictPath)) return { row, form: record }
          // One that can't be read keeps back its own record, and no other.
          const pictPath = await readExamPicture(record.pictPath).catch(() => undefined)
          return { row, form: pictPath ? { ...record, pictPath } : undefined }
        }),
      )
    },

    async setReasons(rows) {
      const reasons = new Map(rows.map(({ row, reason }) => [String(row.id), reason]))
      updateExams(key, (entry) => {
        const reason = reasons.get(idOf(entry))
        return reason === undefined ? entry : { ...entry, reason }
      })
    },

    /** One that was changed since it was sent is still to be sent. */
    async write(_kind, answers) {
      const byId = new Map(answers.map((answer) => [String(answer.sent.id), answer]))
      updateExams(key, (entry) => {
        const answer = byId.get(idOf(entry))
        if (!answer || !deepEqual({ ...answer.sent.row, reason: '' }, { ...toRow(entry), reason: '' }))
          return entry
        const isRefused = isFailItem(answer.result)
        return {
          ...entry,
          statusName: isRefused ? '上传失败' : '已上传',
          reason: isRefused ? extractUploadFailMsg(answer.result) : '',
        }
      })
      return []
    },
  }
}
