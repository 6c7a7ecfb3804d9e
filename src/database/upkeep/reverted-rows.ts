/*
 * Goes through the tables that have a revert mark, one after the other, and updates their unedited
 * reverted rows in batches through the write queue. An error ends the work on its table only: it
 * is logged, the batches already done still count, and the next table follows.
 */
import { repeatUntilDone } from '../batches'
import { type BusinessTable, type BusinessTableName, getTablesWith } from '../business-tables'
import { FORM_LOST_REASON, PICTURES_LOST_REASON } from '../recovery/lost-rows'
import { notDeletedCondition } from '../soft-delete'
import { buildRevertedRowCondition, REVERT_MARK_COLUMN } from '../unsent'
import { runQueuedSqliteWriteStatement } from '../write-queue'

const BATCH_SIZE = 400

async function restoreRevertedRows(entry: BusinessTable): Promise<number> {
  const { table } = entry
  // An updated row must stop matching the condition, or the same rows would be selected again and
  // again. The new status and the negative mark both ensure that: 1700000000000 becomes
  // -1700000000000, which isn't above 0.
  const restoredCounts = repeatUntilDone(BATCH_SIZE, () =>
    runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET uploadStatus = '已上传', ${REVERT_MARK_COLUMN} = -${REVERT_MARK_COLUMN},
         reason = iif(reason IN (?, ?), reason, '')
       WHERE id IN (
        SELECT id FROM ${table}
        WHERE ${buildRevertedRowCondition(entry)} AND ${notDeletedCondition()}
        LIMIT ${BATCH_SIZE}
      )`,
      [FORM_LOST_REASON, PICTURES_LOST_REASON],
    ),
  )
  let restoredCount = 0
  try {
    for await (const count of restoredCounts) restoredCount += count
  } catch (error) {
    console.warn(`[误翻自愈] ${table} 恢复失败（不影响启动，下次打开重试）`, error)
  }
  return restoredCount
}

/**
 * Sets reverted rows back to "已上传" unless they were edited since. A synchronisation had reverted them to "未上传", because
 * the server didn't return them. Returns the number of rows per table.
 */
export async function restoreWronglyRevertedRowsToUploaded(): Promise<
  Partial<Record<BusinessTableName, number>>
> {
  const restoredCountByTable: Partial<Record<BusinessTableName, number>> = {}
  for (const entry of getTablesWith('hasRevertMark')) {
    const restoredCount = await restoreRevertedRows(entry)
    // Tables without restored rows are left out, so an empty object means that nothing changed.
    if (restoredCount) restoredCountByTable[entry.table] = restoredCount
  }
  return restoredCountByTable
}
