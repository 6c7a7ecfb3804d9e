/** What the lists of examinations do with many at once. */
import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { keyOf } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { deleteListRows } from './delete-records'

export interface Examinations {
  table: 'pushDatas' | 'chineseMedicine'
  /** The column with the day of the examination. */
  day: string
  /** From this age on they go together. */
  old: { days: number; name: string }
}

/**
 * A status without an entry, such as "上传失败", has no opposite, so `reset` leaves its row alone.
 */
const OPPOSITE: Record<string, string | undefined> = { 未上传: '已上传', 已上传: '未上传' }

/** For whoever supports the doctors: the server has a record that the device takes for unsent, or the other way. */
async function reset(
  table: Examinations['table'],
  ticked: readonly { id: number; statusName: string | null }[],
): Promise<void> {
  if (!ticked.length) return $toast('请先勾选需要重置的数据!')
  const confirmed = await platform.feedback.ask({
    title: '重置上传状态',
    content: `勾选的 ${ticked.length} 条中，“未上传”会改为“已上传”，“已上传”会改为“未上传”。服务器上的记录不变。`,
    destroys: true,
  })
  if (!confirmed) return
  try {
    // One transaction covers all ticked rows, so they are switched together.
    await runInTransaction(async (tx) => {
      for (const { id, statusName } of ticked) {
        // A null status is looked up as an empty text, finds no entry and is skipped.
        const opposite = OPPOSITE[statusName ?? '']
        if (opposite) await tx.editRow(table, id, { statusName: opposite, reason: '' })
      }
    })
  } catch (error) {
    console.error('重置上传状态失败', error)
    $toast('重置失败，请重试')
  }
  // Also runs after a failure, so the lists reload in either case.
  platform.events.emit('refresh', { refresh: true })
}

async function deleteOld({ table, day, old: { days, name } }: Examinations): Promise<void> {
  // The limit is a calendar day in local time and belongs to the range: with `days` 2, on the 10th
  // it finds examinations of the 8th and earlier. A row without a day isn't found, since comparing
  // with NULL is never true in SQL.
  const find = () =>
    sqlModel<{ id: number; statusName: string }>(
      `SELECT ${keyOf(table)} AS id, statusName FROM ${table}
       WHERE date('now', 'localtime', '-${days} day') >= date(${day}) AND ${notDeletedCondition()}`,
    )
  const old = await withLoadingMask('加载中...', find)
  // Whatever isn't "已上传" counts as unsent, including failed uploads.
  const unsent = old.filter(({ statusName }) => statusName !== '已上传').length
  const confirmed = await platform.feedback.ask({
    title: '提示',
    content: `确认批量删除超过${name}天的数据吗？共 ${old.length} 条${unsent ? `，其中 ${unsent} 条还没有上传` : ''}`,
    destroys: true,
  })
  if (!confirmed) return
  const ids = old.map(({ id }) => id)
  // Deletes the IDs found before the question, so rows that become old enough while it is open
  // aren't included.
  await deleteListRows(ids, { action: 'batch_delete', table })
}

export const createExaminationActions = (examinations: Examinations) => ({
  batchReset: (ticked: Parameters<typeof reset>[1]) => reset(examinations.table, ticked),
  batchDel: () => deleteOld(examinations),
})
