import { repeatUntilDone } from '@/database/batches'
import { buildNotEmptyCondition } from '@/database/business-tables'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { platform } from '@/platform'
import type { SyncedTable } from './types'

const ROWS_PER_ROUND = 500

/** SQLite reads long numbers out of the JSON digit by digit. */
export const ID_IN_DATA_SQL = `CASE WHEN json_valid(data) THEN CAST(data ->> '$.id' AS TEXT) END`

/**
 * Uploaded rows of earlier versions may lack the server's identifier, though the record in `data` has it. They need it
 * before the first record is laid over them. Runs once for each table and device; what fails is tried again.
 */
export async function backfillSyncItemId({ table }: SyncedTable): Promise<void> {
  const done = `syncItemidBackfillCompleted_${table}`
  if (platform.storage.get(done)) return
  const rounds = repeatUntilDone(ROWS_PER_ROUND, () =>
    runQueuedSqliteWriteStatement(
      `UPDATE ${table} SET itemId = ${ID_IN_DATA_SQL} WHERE id IN (
        SELECT id FROM ${table}
        WHERE uploadStatus = '已上传' AND NOT ${buildNotEmptyCondition('itemId')} AND ${buildNotEmptyCondition(ID_IN_DATA_SQL)}
        LIMIT ${ROWS_PER_ROUND}
      )`,
    ),
  )
  try {
    for await (const _ of rounds);
    platform.storage.set(done, Date.now())
  } catch (error) {
    console.warn(`回填 itemId 失败(${table})`, error)
  }
}
