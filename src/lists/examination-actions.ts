/** Toolbar actions of the check-up and constitution lists. */

import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { getRowIdColumn } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { deleteListRows } from './delete-records'

export interface ExaminationActionOptions {
  table: 'pushDatas' | 'chineseMedicine'
  /** Column with the day of the examination. */
  day: string
  /** Minimum age of the records that "批量删除" deletes. `name` is the number of days in words. */
  old: { days: number; name: string }
}

/**
 * Also decides which rows change at all: a status that isn't a key here, such as "上传失败", stays as
 * it is.
 */
const OPPOSITE_STATUS: Record<string, string | undefined> = { 未上传: '已上传', 已上传: '未上传' }

/** Swaps "已上传" and "未上传", so that support staff can correct records whose status doesn't match the server's. */
async function confirmAndSwapStatuses(
  table: ExaminationActionOptions['table'],
  selectedRows: readonly { id: number; statusName: string | null }[],
): Promise<void> {
  // Returns before the question, so an empty selection never opens a dialog.
  if (!selectedRows.length) return $toast('请先勾选需要重置的数据!')
  const confirmed = await platform.feedback.ask({
    title: '重置上传状态',
    content: `勾选的 ${selectedRows.length} 条中，“未上传”会改为“已上传”，“已上传”会改为“未上传”。服务器上的记录不变。`,
    destroys: true,
  })
  if (!confirmed) return
  try {
    // Edits all rows in one transaction, so that a selection isn't left half swapped if an edit
    // fails.
    await runInTransaction(async (tx) => {
      for (const { id, statusName } of selectedRows) {
        const newStatus = OPPOSITE_STATUS[statusName ?? '']
        // Rows without an opposite status are passed over silently, although the question counts
        // them. The others also lose their `reason`, which belonged to the old status.
        if (newStatus) await tx.editRow(table, id, { statusName: newStatus, reason: '' })
      }
    })
  } catch (error) {
    console.error('重置上传状态失败', error)
    $toast('重置失败，请重试')
  }
  // Reached after success and failure alike, but not after a refusal.
  platform.events.emit('refresh', { refresh: true })
}

/**
 * Looks up the rows first, because the question states how many there are and how many of them are
 * unsent. The same IDs are deleted afterwards, without a second query.
 */
async function confirmAndDeleteOldRecords({
  table,
  day,
  old: { days, name },
}: ExaminationActionOptions): Promise<void> {
  // Compares whole local days, including the limit: if `days` is 2, a record from the day before
  // yesterday is found at any hour, one from yesterday isn't.
  const findOldRows = () =>
    sqlModel<{ id: number; statusName: string }>(
      `SELECT ${getRowIdColumn(table)} AS id, statusName FROM ${table}
       WHERE date('now', 'localtime', '-${days} day') >= date(${day}) AND ${notDeletedCondition()}`,
    )
  const oldRows = await withLoadingMask('加载中...', findOldRows)
  // Failed uploads count as unsent too: of one "已上传" and one "上传失败", the question reports one.
  const unsentCount = oldRows.filter(({ statusName }) => statusName !== '已上传').length
  const confirmed = await platform.feedback.ask({
    title: '提示',
    content: `确认批量删除超过${name}天的数据吗？共 ${oldRows.length} 条${unsentCount ? `，其中 ${unsentCount} 条还没有上传` : ''}`,
    destroys: true,
  })
  if (!confirmed) return
  const ids = oldRows.map(({ id }) => id)
  // Errors, the toast and the refresh event are left to `deleteListRows`. It also handles an empty
  // list of IDs, for which it reports that there are no such records.
  await deleteListRows(ids, { action: 'batch_delete', table })
}

export const createExaminationActions = (options: ExaminationActionOptions) => ({
  batchReset: (selectedRows: Parameters<typeof confirmAndSwapStatuses>[1]) =>
    confirmAndSwapStatuses(options.table, selectedRows),
  batchDel: () => confirmAndDeleteOldRecords(options),
})
