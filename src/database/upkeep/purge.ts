/** Rows that were deleted long ago go for good. */
import { getTrustedTime } from '@/config/host-settings'
import { repeatUntilDone } from '../batches'
import { type BusinessTable, tablesWith } from '../business-tables'
import { runQueuedSqliteWriteStatement } from '../write-queue'

const RETENTION_DAYS = 90
const DAY_MS = 86_400_000
const ROWS_PER_ROUND = 5_000
/** Some deletion times are in seconds: those below it. */
const MS_TIMESTAMP_THRESHOLD = 1e12

/** Answers how many rows went, also when it failed on the way. */
export async function purgeExpiredSoftDeletedRows({ table, key }: BusinessTable): Promise<number> {
  const cutoff = getTrustedTime() - RETENTION_DAYS * DAY_MS
  const rounds = repeatUntilDone(ROWS_PER_ROUND, () =>
    runQueuedSqliteWriteStatement(
      `DELETE FROM ${table} WHERE ${key} IN (
        SELECT ${key} FROM ${table}
        WHERE is_deleted = 1 AND delete_time != ''
          AND iif(delete_time < ${MS_TIMESTAMP_THRESHOLD}, delete_time * 1000, delete_time) < ?
        LIMIT ${ROWS_PER_ROUND}
      )`,
      [cutoff],
    ),
  )
  let purged = 0
  try {
    for await (const deleted of rounds) purged += deleted
  } catch (error) {
    console.warn(`[软删清理] ${table} 清理失败`, error)
  }
  return purged
}

let running: Promise<number> | undefined

async function purgeAll(): Promise<number> {
  let purged = 0
  for (const entry of tablesWith('identity')) purged += await purgeExpiredSoftDeletedRows(entry)
  return purged
}

/** For the end of a synchronisation. Whoever calls while it runs gets the same answer. */
export function runPostSyncSoftDeletePurge(): Promise<number> {
  running ??= purgeAll().finally(() => {
    running = undefined
  })
  return running
}
