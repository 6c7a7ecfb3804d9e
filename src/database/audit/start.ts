/*
 * Prepares the audit log at program start and later removes old entries and archives. The table
 * comes first, because a failure there ends the setup with false, before the configuration is
 * loaded or a cleanup is scheduled. The cleanup runs from a timer, so the start doesn't wait for
 * it.
 */
import { timeSince } from '@/common/dates'
import { getSystemConfig } from '@/database/system-config'
import { createIndex } from '../connection'
import { runQueuedSqliteWriteStatement } from '../write-queue'
import { cleanupAuditArchives } from './archives'
import { cleanupAuditLogs, LAST_CLEANUP_KEY } from './clean-up'
import { DAY_MS, loadAuditConfig } from './config'
import { AUDIT_LOG_COLUMNS, AUDIT_LOG_INDEXES } from './table'

const CLEANUP_DELAY = 5_000

async function createAuditTable(): Promise<void> {
  const columns = Object.entries(AUDIT_LOG_COLUMNS).map(([name, type]) => `${name} ${type}`)
  await runQueuedSqliteWriteStatement(`CREATE TABLE IF NOT EXISTS audit_log (${columns.join(', ')})`)
  for (const [name, indexColumns] of Object.entries(AUDIT_LOG_INDEXES)) {
    // Each index handles its own failure, so one that can't be created neither stops the others
    // nor makes the setup fail.
    await createIndex('audit_log', name, indexColumns).catch((error) =>
      console.error(`[AuditLog] 创建索引 ${name} 失败:`, error),
    )
  }
}

async function runStartupCleanup(): Promise<void> {
  // A missing or non-numeric time becomes 0, which makes the cleanup due.
  const lastCleanupTime = Number(await getSystemConfig(LAST_CLEANUP_KEY)) || 0
  if (timeSince(lastCleanupTime) > DAY_MS) await cleanupAuditLogs()
  await cleanupAuditArchives()
}

/** Call it once per start, after the database was opened. Returns false if the audit log can't be created. */
export async function initAuditLogSystem(): Promise<boolean> {
  try {
    await createAuditTable()
  } catch (error) {
    console.error('[AuditLog] 审计日志系统初始化失败:', error)
    return false
  }
  await loadAuditConfig()
  setTimeout(runStartupCleanup, CLEANUP_DELAY)
  return true
}
