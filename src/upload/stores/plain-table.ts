/** Tables without a `data` column, whose records consist of the columns alone. */
import { isBlank } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { editRow, findModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { countRows, notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, getItemData, isFailItem } from '../results/results'
import type { RecordStore, UploadRow } from '../types'

export function createPlainTableStore({ table, key, status }: BusinessTable): RecordStore {
  /** Adds the columns `id` and `uploadStatus`, which all uploads expect. */
  const toUploadRow = (row: Record<string, unknown>): UploadRow => ({
    ...row,
    id: Number(row[key]),
    uploadStatus: row[status],
  })

  /** Written by uploads and deletions. All other columns are the doctor's input. */
  const METADATA_COLUMNS = [
    'reason',
    'uploadStatus',
    status,
    'barcodeNum',
    'is_deleted',
    'delete_time',
    'log_data',
  ]
  const getEnteredColumns = (row: UploadRow) =>
    Object.fromEntries(Object.entries(row).filter(([column]) => !METADATA_COLUMNS.includes(column)))

  /**
   * Whether another resident's examination has this barcode. If this row got it, too, the next upload would overwrite
   * the other resident's examination.
   */
  const isBarcodeOfOtherResident = async (
    tx: Tx,
    barcodeNum: unknown,
    { certNumId }: UploadRow,
  ): Promise<boolean> => {
    const condition = `barcodeNum = ? AND NOT ${buildResidentCondition('?2')} AND ${notDeletedCondition()}`
    return (await tx.findModel(table, condition, [barcodeNum, certNumId])).length > 0
  }

  /** If two rows had the same identifier, an upload of one would overwrite the other on the server. */
  const isServerIdTaken = async (tx: Tx, id: unknown, row: UploadRow): Promise<boolean> => {
    const condition = `id = ? AND ${key} != ? AND ${notDeletedCondition()}`
    return (await tx.findModel(table, condition, [id, row.id])).length > 0
  }

  return {
    countWaiting: () => countRows(table, `${status} = '未上传'`),

    async findRefused() {
      const rows = await findModel(table, `${status} = '上传失败' AND ${notDeletedCondition()}`)
      return rows.map((row) => toUploadRow(row).id)
    },

    async read(ids, { isDamaged }) {
      const rows = await findModel(table, `${key} ${IN_LIST_SQL} AND ${notDeletedCondition()}`, [ids])
      return rows.map((form) => ({
        row: toUploadRow(form),
        form: isDamaged?.(form) ? undefined : form,
      }))
    },

    async setReasons(rows) {
      for (const { row, reason } of rows) await editRow(table, Number(row.id), { reason })
    },

    /** Rows that were edited after they were sent stay unsent. */
    write: (kind, results) =>
      runInTransaction(async (tx) => {
        for (const { result, sent } of results) {
          const [row] = await tx.findModel(table, `${key} = ?`, [sent.id])
          if (!row) continue
          const isRefused = isFailItem(result)
          const { barcodeNum, id, ...serverValues } = kind.takeOver(getItemData(result), sent, isRefused)
          const canUseBarcode =
            !isBlank(barcodeNum) && !(await isBarcodeOfOtherResident(tx, barcodeNum, sent.row))
          const isUnchanged = deepEqual(getEnteredColumns(toUploadRow(row)), getEnteredColumns(sent.row))
          const changes = {
            ...serverValues,
            ...(!isBlank(id) && !(await isServerIdTaken(tx, id, sent.row)) && { id }),
            ...(canUseBarcode && { barcodeNum }),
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
