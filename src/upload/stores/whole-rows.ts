/** Records whose columns are all there is of them: what the server says goes into the columns that it may change. */
import { isBlank } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { editRow, findModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { countRows, notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, getItemData, isFailItem } from '../answers/results'
import type { RecordStore, UploadRow } from '../types'

export function createPlainTableStore({ table, key, status }: BusinessTable): RecordStore {
  /** Uploads know a row by `id`, and whether it is uploaded by `uploadStatus`. */
  const toStoredRow = (row: Record<string, unknown>): UploadRow => ({
    ...row,
    id: Number(row[key]),
    uploadStatus: row[status],
  })

  /** What the doctor enters. The rest is noted by uploads and deletions. */
  const NOTES = ['reason', 'uploadStatus', status, 'barcodeNum', 'is_deleted', 'delete_time', 'log_data']
  const contentOf = (row: UploadRow) =>
    Object.fromEntries(Object.entries(row).filter(([column]) => !NOTES.includes(column)))

  /** Under this number the server would replace the other resident's examination. */
  const isOfAnother = async (tx: Tx, barcodeNum: unknown, { certNumId }: UploadRow): Promise<boolean> => {
    const condition = `barcodeNum = ? AND NOT ${buildResidentCondition('?2')} AND ${notDeletedCondition()}`
    return (await tx.findModel(table, condition, [barcodeNum, certNumId])).length > 0
  }

  /** A correction of one would then replace the other on the server. */
  const isTaken = async (tx: Tx, id: unknown, row: UploadRow): Promise<boolean> => {
    const condition = `id = ? AND ${key} != ? AND ${notDeletedCondition()}`
    return (await tx.findModel(table, condition, [id, row.id])).length > 0
  }

  return {
    countWaiting: () => countRows(table, `${status} = '未上传'`),

    async findRefused() {
      const rows = await findModel(table, `${status} = '上传失败' AND ${notDeletedCondition()}`)
      return rows.map((row) => toStoredRow(row).id)
    },

    async read(ids, { isDamaged }) {
      const rows = await findModel(table, `${key} ${IN_LIST} AND ${notDeletedCondition()}`, [ids])
      return rows.map((form) => ({
        row: toStoredRow(form),
        form: isDamaged?.(form) ? undefined : form,
      }))
    },

    async setReasons(rows) {
      for (const { row, reason } of rows) await editRow(table, Number(row.id), { reason })
    },

    /** A row that was edited since it was sent keeps its status: the server doesn't know it like this. */
    write: (kind, answers) =>
      runInTransaction(async (tx) => {
        for (const { result, sent } of answers) {
          const [row] = await tx.findModel(table, `${key} = ?`, [sent.id])
          if (!row) continue
          const isRefused = isFailItem(result)
          const { barcodeNum, id, ...given } = kind.takeOver(getItemData(result), sent, isRefused)
          const isOwn = !isBlank(barcodeNum) && !(await isOfAnother(tx, barcodeNum, sent.row))
          const isUnchanged = deepEqual(contentOf(toStoredRow(row)), contentOf(sent.row))
          const changes = {
            ...given,
            ...(!isBlank(id) && !(await isTaken(tx, id, sent.row)) && { id }),
            ...(isOwn && { barcodeNum }),
            ...(isUnchanged && {
              [status]: isRefused ? '上传失败' : '已上传',
              reason: isRefused ? extractUploadFailMsg(result) : '',
            }),
          }
          if (Object.keys(changes).length) await tx.editRow(table, Number(sent.id), changes)
        }
        return []
      }),
  }
}
