/** Records whose columns are all there is of them: what the server says goes into the columns that it may change. */
import { IN_LIST } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { editRow, findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, getItemData, isFailItem } from '../answers/results'
import type { StoredRow } from '../types'
import type { RecordStore } from './store'

export function wholeRows({ table, key, status }: BusinessTable): RecordStore {
  /** Uploads know a row by `id`, and whether it is uploaded by `uploadStatus`. */
  const toStoredRow = (row: Record<string, unknown>): StoredRow => ({
    ...row,
    id: Number(row[key]),
    uploadStatus: row[status],
  })

  /** Status and reason are the upload's own notes. */
  const contentOf = ({ reason: _, uploadStatus: __, [status]: ___, ...content }: StoredRow) => content

  return {
    async read(ids) {
      const rows = await findModel(table, `${key} ${IN_LIST} AND ${notDeletedCondition()}`, [ids])
      return rows.map((form) => ({ row: toStoredRow(form), form }))
    },

    async setReasons(rows) {
      for (const { row, reason } of rows) await editRow(table, Number(row.id), { reason })
    },

    /** A row that was edited or deleted since it was sent keeps its status: the server doesn't know it like this. */
    write: (kind, answers) =>
      runInTransaction(async (tx) => {
        for (const { result, sent } of answers) {
          const condition = `${key} = ? AND ${notDeletedCondition()}`
          const [row] = await tx.findModel(table, condition, [sent.id])
          if (!row || !deepEqual(contentOf(toStoredRow(row)), contentOf(sent.row))) continue
          const isRefused = isFailItem(result)
          await tx.editRow(table, Number(sent.id), {
            ...kind.takeOver(getItemData(result), sent, isRefused),
            [status]: isRefused ? '上传失败' : '已上传',
            reason: isRefused ? extractUploadFailMsg(result) : '',
          })
        }
        return []
      }),
  }
}
