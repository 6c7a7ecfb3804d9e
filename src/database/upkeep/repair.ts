import { repeatUntilDone } from '../batches'
import { type BusinessTable, type BusinessTableName, tablesWith } from '../business-tables'
import { FORM_LOST, PICTURES_LOST } from '../recovery/lost-rows'
import { notDeletedCondition } from '../soft-delete'
import { buildRevertedRowCondition, REVERT_MARK_COLUMN } from '../unsent'
import { runQueuedSqliteWriteStatement } from '../write-queue'

const ROWS_PER_ROUND = 400

async function restoreTable(entry: BusinessTable): Promise<number> {
  const { table } = entry
  const rounds = repeatUntilDone(ROWS_PER_ROUND, () =>
    runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET uploadStatus = '已上传', ${REVERT_MARK_COLUMN} = -${REVERT_MARK_COLUMN},
         reason = iif(reason IN (?, ?), reason, '')
       WHERE id IN (
        SELECT id FROM ${table}
        WHERE ${buildRevertedRowCondition(entry)} AND ${notDeletedCondition()}
        LIMIT ${ROWS_PER_ROUND}
      )`,
      [FORM_LOST, PICTURES_LOST],
    ),
  )
  let restored = 0
  try {
    for await (const changed of rounds) restored += changed
  } catch (error) {
    console.warn(`[误翻自愈] ${table} 恢复失败（不影响启动，下次打开重试）`, error)
  }
  return restored
}

/**
 * A synchronisation puts uploaded rows that the server didn't return back to "未上传" and marks them. Those that
 * nobody has edited since are still what was uploaded. Answers how many rows of each table that were.
 */
export async function restoreWronglyRevertedRowsToUploaded(): Promise<
  Partial<Record<BusinessTableName, number>>
> {
  const byTable: Partial<Record<BusinessTableName, number>> = {}
  for (const entry of tablesWith('hasRevertMark')) {
    const restored = await restoreTable(entry)
    if (restored) byTable[entry.table] = restored
  }
  return byTable
}
