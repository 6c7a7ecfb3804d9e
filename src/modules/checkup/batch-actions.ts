/** What the list of check-ups does with many at once. */
import { $toast } from '@/common/toast'
import { sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { deleteRows } from '@/lists/delete-records'
import { platform } from '@/platform'

const table = 'pushDatas'

/**
 * A row with another status, or none, has no opposite and is left unchanged.
 */
const OPPOSITE: Record<string, string | undefined> = { 未上传: '已上传', 已上传: '未上传' }

/** For whoever supports the doctors: the server has a record that the device takes for unsent, or the other way. */
export async function batchReset(
  ticked: readonly (Pick<TableRow<typeof table>, 'statusName'> & { id: number })[],
): Promise<void> {
  if (!ticked.length) return $toast('请先勾选需要重置的数据!')
  const confirmed = await platform.feedback.ask({
    title: '重置上传状态',
    content: `勾选的 ${ticked.length} 条中，“未上传”会改为“已上传”，“已上传”会改为“未上传”。服务器上的记录不变。`,
    destroys: true,
  })
  if (!confirmed) return
  try {
    // One transaction for the whole selection: if an edit fails, none of the rows is switched.
    await runInTransaction(async (tx) => {
      for (const { id, statusName } of ticked) {
        const opposite = OPPOSITE[statusName ?? '']
        if (opposite) await tx.editRow(table, id, { statusName: opposite, reason: '' })
      }
    })
  } catch (error) {
    console.error('重置上传状态失败', error)
    $toast('重置失败，请重试')
  }
  // Also sent after a failure, so the list is read again either way.
  platform.events.emit('refresh', { refresh: true })
}

/**
 * Compares whole days in local time. On the 10th, the limit is the 8th, so check-ups of the 8th
 * and earlier match. A row without `examDate` doesn't match, because comparing with NULL isn't
 * true in SQL.
 */
const OLD = `date('now', 'localtime', '-2 day') >= date(examDate) AND ${notDeletedCondition()}`

export async function batchDel(): Promise<void> {
  const old = await sqlModel<{ id: number; statusName: string }>(
    `SELECT id, statusName FROM ${table} WHERE ${OLD}`,
  )
  // Rows with an empty or unknown status count as unsent, so the warning includes them.
  const unsent = old.filter(({ statusName }) => statusName !== '已上传').length
  const confirmed = await platform.feedback.ask({
    title: '提示',
    content: `确认批量删除超过两天的数据吗？共 ${old.length} 条${unsent ? `，其中 ${unsent} 条还没有上传` : ''}`,
    destroys: true,
  })
  if (!confirmed) return
  // Deletes the rows that were counted for the question, without searching again after the answer.
  const ids = old.map(({ id }) => id)
  await deleteRows(ids, { action: 'batch_delete', table })
}
