/** Deletes entries of the audit log that are too old, or that make it too large. */
import { getTrustedTime } from '@/config/host-settings'
import { saveSystemConfig } from '@/database/system-config'
import type { SqlRow } from '@/platform'
import { IN_LIST_SQL, repeatUntilDone } from '../batches'
import { sqlModel } from '../connection'
import { runQueuedSqliteWriteStatement as executeSql } from '../write-queue'
import { archiveRowsToFile } from './archives'
import { type AuditConfig, DAY_MS, loadAuditConfig } from './config'
import { flushAuditLogs } from './log'

export const LAST_CLEANUP_KEY = 'auditLogLastCleanup'
const DELETE_BATCH = 5_000
const MAX_ROWS_PER_TRIM = 2_000

export interface AuditCleanupResult {
  deletedByTime: number
  archived: number
  deletedBySize: number
}

let isCleanupRunning = false

/** Estimates the size in bytes from the latest entries. Measuring all entries would take as long as reading them. */
export async function estimateTableSize(): Promise<number> {
  const [size] = await sqlModel<{ bytes: number | null }>(`
    SELECT round(count(*) * (
      SELECT avg(250 + length(concat(
        old_data, new_data, diff_data, detail, detail, record_desc, device_info, record_id
      )))
      FROM (SELECT * FROM audit_log ORDER BY create_time DESC LIMIT 100)
    )) AS bytes FROM audit_log`)
  return size?.bytes ?? 0
}

/** Deletes expired entries, also from the error log, which stores its times as text. */
async function deleteExpiredEntries(
  { retentionDays }: AuditConfig,
  result: AuditCleanupResult,
): Promise<void> {
  if (retentionDays <= 0) return
  const cutoff = getTrustedTime() - retentionDays * DAY_MS
  await executeSql('DELETE FROM systemErrorLog WHERE create_time < ?', [new Date(cutoff).toISOString()])
  const deletedCounts = repeatUntilDone(DELETE_BATCH, () =>
    executeSql(
      'DELETE FROM audit_log WHERE id IN (SELECT id FROM audit_log WHERE create_time < ? ORDER BY id LIMIT ?)',
      [cutoff, DELETE_BATCH],
    ),
  )
  for await (const count of deletedCounts) result.deletedByTime += count
}

/** Removes a limited number of rows, so a log that is far too large shrinks over several runs. */
async function trimAuditLog(
  { maxSizeBytes, archiveEnabled }: AuditConfig,
  result: AuditCleanupResult,
): Promise<void> {
  const bytes = maxSizeBytes > 0 ? await estimateTableSize() : 0
  if (bytes <= maxSizeBytes) return
  const rowCount = Math.min(MAX_ROWS_PER_TRIM, Math.ceil((bytes - 0.8 * maxSizeBytes) / 1_000))
  const rows = await sqlModel<SqlRow>('SELECT * FROM audit_log ORDER BY create_time, id LIMIT ?', [rowCount])
  if (archiveEnabled) {
    // If the file can't be written, this throws, and the rows stay in the log.
    await archiveRowsToFile(rows)
    result.archived = rows.length
  }
  result.deletedBySize = await executeSql(`DELETE FROM audit_log WHERE id ${IN_LIST_SQL}`, [
    rows.map(({ id }) => id),
  ])
}

/** Returns how many entries were removed, even if a step fails. */
export async function cleanupAuditLogs(): Promise<AuditCleanupResult> {
  const result = { deletedByTime: 0, archived: 0, deletedBySize: 0 }
  await flushAuditLogs()
  const config = await loadAuditConfig()
  if (!config.enabled || isCleanupRunning) return result
  isCleanupRunning = true
  try {
    await deleteExpiredEntries(config, result)
    await trimAuditLog(config, result)
    await saveSystemConfig(LAST_CLEANUP_KEY, Date.now())
  } catch (error) {
    console.warn('[AuditLog] 自动清理失败:', error)
  } finally {
    isCleanupRunning = false
  }
  return result
}
