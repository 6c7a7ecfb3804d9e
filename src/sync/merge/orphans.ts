/** Uploaded rows that the server no longer returns. They stay on the device, to be looked at and sent again. */
import { IN_LIST } from '@/database/batches'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { REVERT_MARK_COLUMN } from '@/database/unsent'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { platform } from '@/platform'
import { DOUBT_REASONS } from '../doubts'
import { SERVER_GRID_SQL } from './seen'
import type { SyncedTable } from './types'

/** What a complete download brought: the identifiers of all records, and the grids that they belong to. */
export interface Shown {
  ids: ReadonlySet<string>
  grids: ReadonlyMap<string, unknown>
  /** Grids that a colleague looks after by now. */
  handedOver?: readonly string[]
}

const isShown = `CAST(itemId AS TEXT) ${IN_LIST}`

/** Rows that the server had, and of which a download brought nothing. */
const isNotShown = (condition: string) =>
  `itemId != '' AND NOT ${isShown} AND ${condition} AND ${notDeletedCondition()}`

/** How many there are in each grid. */
export async function countMissing(
  { table }: SyncedTable,
  ids: ReadonlySet<string>,
  condition = 'true',
): Promise<Map<string, number>> {
  const rows = await sqlModel<{ grid: string; count: number }>(
    `SELECT ${SERVER_GRID_SQL} AS grid, count(*) AS count FROM ${table} WHERE ${isNotShown(condition)} GROUP BY grid`,
    [[...ids]],
  )
  return new Map(rows.map(({ grid, count }) => [grid, count]))
}

/**
 * Turns them back to "未上传", with a mark that says why, and answers how many they were. Rows that wait for their upload
 * get a mark, too, and so does all that a colleague may have corrected since a grid was handed over. They lose it once
 * they are shown. `condition` leaves out rows of which this download tells nothing, `covers` only those of which none does:
 * what a colleague has corrected may be older than all that came.
 */
export async function revertSyncedOrphansToNotUploaded(
  { table, hasLastTime }: SyncedTable,
  { ids, grids, handedOver = [] }: Shown,
  condition = 'true',
  covers = condition,
): Promise<number> {
  // An edit is told by its later time, and the row's may be that of a clock which was ahead.
  const moment = hasLastTime ? 'max(?, CAST(ifnull(lastTime, 0) AS INTEGER))' : '?'
  const isIn = `${SERVER_GRID_SQL} ${IN_LIST}`
  const isMissed = `${isNotShown(condition)} AND ${isIn}`
  const known = [...ids]
  // A server that returned nothing has more likely failed than lost everything.
  const shown = known.length ? [...grids.keys()] : []
  try {
    const { renumbered } = DOUBT_REASONS
    await runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET ${REVERT_MARK_COLUMN} = NULL, reason = iif(reason = ?, '', reason)
       WHERE (${REVERT_MARK_COLUMN} < 0 OR reason = ?) AND ${isShown}`,
      [renumbered, renumbered, known],
    )
    const mark = (which: string, among: readonly string[]) =>
      runQueuedSqliteWriteStatement(
        `UPDATE ${table} SET ${REVERT_MARK_COLUMN} = -? WHERE ifnull(${REVERT_MARK_COLUMN}, 0) = 0 AND ${which} AND ${isIn}`,
        [Date.now(), known, among],
      )
    await mark(`uploadStatus != '已上传' AND ${isNotShown(condition)}`, shown)
    if (handedOver.length) await mark(isNotShown(covers), handedOver)
    return await runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET uploadStatus = '未上传', ${REVERT_MARK_COLUMN} = ${moment}
       WHERE uploadStatus = '已上传' AND ${isMissed}`,
      [Date.now(), known, shown],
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

/** For the end of a synchronisation, with the rows that it turned back. */
export async function notifySyncedOrphanRevertedSummary(count: number): Promise<void> {
  if (!count) return
  const content = buildSyncOrphanRevertSummaryContent(count)
  await platform.feedback.ask({ title: '同步完成', content, confirm: '知道了', cancel: false })
}
