/** Permanently deletes rows that were marked as deleted long ago. */
import { getTrustedTime } from '@/config/host-settings'
import { repeatUntilDone } from '../batches'
import { type BusinessTable, getTablesWith } from '../business-tables'
import { runQueuedSqliteWriteStatement } from '../write-queue'

const RETENTION_DAYS = 90
const DAY_MS = 86_400_000
const BATCH_SIZE = 5_000
/** Deletion times below this value are in seconds. */
const MS_TIMESTAMP_THRESHOLD = 1e12

/** Returns the number of removed rows, even if a batch fails. */
export async function purgeExpiredSoftDeletedRows({ table, key }: BusinessTable): Promise<number> {
  const cutoff = getTrustedTime() - RETENTION_DAYS * DAY_MS
  const deletedCounts = repeatUntilDone(BATCH_SIZE, () =>
    runQueuedSqliteWriteStatement(
      `DELETE FROM ${table} WHERE ${key} IN (
        SELECT ${key} FROM ${table}
        WHERE is_deleted = 1 AND delete_time != ''
          AND iif(delete_time < ${MS_TIMESTAMP_THRESHOLD}, delete_time * 1000, delete_time) < ?
        LIMIT ${BATCH_SIZE}
      )`,
      [cutoff],
    ),
  )
  let purgedCount = 0
  try {
    for await (const count of deletedCounts) purgedCount += count
  } catch (error) {
    console.warn(`[软删清理] ${table} 清理失败`, error)
  }
  return purgedCount
}

let runningPurge: Promise<number> | undefined

async function purgeAllTables(): Promise<number> {
  let purgedCount = 0
  for (const entry of getTablesWith('identity')) purgedCount += await purgeExpiredSoftDeletedRows(entry)
  return purgedCount
}

/** Runs at the end of a synchronisation. A call during a running purge returns the result of that one. */
export function runPostSyncSoftDeletePurge(): Promise<number> {
  runningPurge ??= purgeAllTables().finally(() => {
    runningPurge = undefined
  })
  return runningPurge
}
