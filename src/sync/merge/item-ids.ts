import { repeatUntilDone } from '@/database/batches'
import { buildNotEmptyCondition } from '@/database/business-tables'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { platform } from '@/platform'
import type { SyncedTable } from './types'

const ROWS_PER_BATCH = 500

/** The server identifier in the record, read by SQLite because JavaScript would round long numbers. */
export const SERVER_ID_IN_DATA_SQL = `CASE WHEN json_valid(data) THEN CAST(data ->> '$.id' AS TEXT) END`

/**
 * Copies missing server identifiers from the record in `data` to the column. Rows of earlier versions need this before
 * the first merge. Runs once per table, and again after a failure.
 */
export async function backfillSyncItemId({ table }: SyncedTable): Promise<void> {
  const backfillCompletedKey = `syncItemidBackfillCompleted_${table}`
  if (platform.storage.get(backfillCompletedKey)) return
  const batches = repeatUntilDone(ROWS_PER_BATCH, () =>
    runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET itemId = ${SERVER_ID_IN_DATA_SQL} WHERE id IN (
        SELECT id FROM ${table}
        WHERE uploadStatus = '已上传' AND NOT ${buildNotEmptyCondition('itemId')} AND ${buildNotEmptyCondition(SERVER_ID_IN_DATA_SQL)}
        LIMIT ${ROWS_PER_BATCH}
      )`,
    ),
  )
  try {
    for await (const _ of batches);
    platform.storage.set(backfillCompletedKey, Date.now())
  } catch (error) {
    console.warn(`回填 itemId 失败(${table})`, error)
  }
}
