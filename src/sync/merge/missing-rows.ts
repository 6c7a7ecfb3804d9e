/**
 * Reverts uploaded rows that the server no longer returns. They stay on the device, so that the doctor can check them
 * and upload them again.
 */
import { IN_LIST_SQL } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { REVERT_MARK_COLUMN } from '@/database/unsent'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { platform } from '@/platform'
import { DOUBT_REASONS } from '../doubt-reasons'
import { SERVER_GRID_SQL } from './seen-records'
import type { SyncedTable } from './types'

/** Server identifiers and grids of the records that a complete download has returned. */
export interface DownloadSummary {
  ids: ReadonlySet<string>
  grids: ReadonlyMap<string, unknown>
  /** Grids that a colleague looks after now. */
  handedOver?: readonly string[]
}

const RETURNED_BY_SERVER_CONDITION = `CAST(itemId AS TEXT) ${IN_LIST_SQL}`

/** Matches rows that have a server identifier, but weren't returned by the download. */
const buildNotReturnedCondition = (condition: string) =>
  `itemId != '' AND NOT ${RETURNED_BY_SERVER_CONDITION} AND ${condition} AND ${notDeletedCondition()}`

export async function countMissingRowsByGrid(
  { table }: SyncedTable,
  returnedIds: ReadonlySet<string>,
  condition = 'true',
): Promise<Map<string, number>> {
  const rows = await sqlModel<{ grid: string; count: number }>(
    `SELECT ${SERVER_GRID_SQL} AS grid, count(*) AS count FROM ${table} WHERE ${buildNotReturnedCondition(condition)} GROUP BY grid`,
    [[...returnedIds]],
  )
  return new Map(rows.map(({ grid, count }) => [grid, count]))
}

/**
 * Sets missing uploaded rows back to "未上传", marks them with the time, and returns their number.
 *
 * Missing rows with unsent changes, and all in handed-over grids, only get a negative mark: the server may have another
 * version of them. The mark is cleared when the server returns the row again.
 *
 * @param expectedCondition Matches the rows that this download should have returned.
 * @param returnableCondition Matches the rows that any download can return.
 */
export async function revertSyncedOrphansToNotUploaded(
  { table, hasLastTime }: SyncedTable,
  { ids, grids, handedOver = [] }: DownloadSummary,
  expectedCondition = 'true',
  returnableCondition = expectedCondition,
): Promise<number> {
  // Rows that were saved after the mark count as edited. So the mark is never earlier than `lastTime`, which may come
  // from a clock that was ahead.
  const markTimeSql = hasLastTime ? 'max(?, CAST(ifnull(lastTime, 0) AS INTEGER))' : '?'
  const inGridsCondition = `${SERVER_GRID_SQL} ${IN_LIST_SQL}`
  const missingCondition = `${buildNotReturnedCondition(expectedCondition)} AND ${inGridsCondition}`
  const returnedIds = [...ids]
  // If the server returned nothing at all, it has probably failed. Then no row is reverted.
  const returnedGrids = returnedIds.length ? [...grids.keys()] : []
  try {
    const { renumbered } = DOUBT_REASONS
    await runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET ${REVERT_MARK_COLUMN} = NULL, reason = iif(reason = ?, '', reason)
       WHERE (${REVERT_MARK_COLUMN} < 0 OR reason = ?) AND ${RETURNED_BY_SERVER_CONDITION}`,
      [renumbered, renumbered, returnedIds],
    )
    const addNegativeMarks = (rowCondition: string, gridIds: readonly string[]) =>
      runQueuedSqliteWriteStatement(
        `UPDATE ${table} SET ${REVERT_MARK_COLUMN} = -? WHERE ifnull(${REVERT_MARK_COLUMN}, 0) = 0 AND ${rowCondition} AND ${inGridsCondition}`,
        [Date.now(), returnedIds, gridIds],
      )
    await addNegativeMarks(
      `uploadStatus != '已上传' AND ${buildNotReturnedCondition(expectedCondition)}`,
      returnedGrids,
    )
    if (handedOver.length) await addNegativeMarks(buildNotReturnedCondition(returnableCondition), handedOver)
    return await runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET uploadStatus = '未上传', ${REVERT_MARK_COLUMN} = ${markTimeSql}
       WHERE uploadStatus = '已上传' AND ${missingCondition}`,
      [Date.now(), returnedIds, returnedGrids],
    )
  } catch (error) {
    console.warn(`[同步回退] ${table} 回退失败`, error)
    return 0
  }
}

export const buildSyncOrphanRevertSummaryContent = (count: number) =>
  `本次同步有 ${count} 条记录未在后台查到，已由「已上传」转回「未上传」。

数据仍在本机（未删除），可在列表中筛选「未上传」查看并重新上传。
若后台确实存在这些记录，请核对当前登录的机构/账号后重新同步。`

/** Tells the doctor how many rows the synchronisation has reverted. */
export async function notifySyncedOrphanRevertedSummary(count: number): Promise<void> {
  if (!count) return
  const content = buildSyncOrphanRevertSummaryContent(count)
  await platform.feedback.ask({ title: '同步完成', content, confirm: '知道了', cancel: false })
}
