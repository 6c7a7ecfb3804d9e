/**
 * Compacts the database while the application is hidden, or after an hour if that never happens. Compacting locks the
 * database: pages would scroll, but not respond to taps.
 */
import { getDbFileBytes, vacuumDatabase } from '@/database/health/vacuum'
import { isAppBusy } from '@/guards/app-busy'
import { fileLogger } from '@/logging/file-logger'

export const VACUUM_FALLBACK_FIRST_MS = 10 * 60_000
const VACUUM_FALLBACK_RETRY_MS = 5 * 60_000
/** After this time, compacts even while the doctor is using the application. */
const VACUUM_FALLBACK_HARD_MS = 60 * 60_000

const vacuumLaunchAt = Date.now()
let vacuumFallbackTimer: ReturnType<typeof setTimeout> | undefined
let vacuumDeferLogged = false

export function scheduleVacuumFallback(delayMs: number): void {
  vacuumFallbackTimer = setTimeout(maybeRunVacuumFallback, delayMs)
}

function maybeRunVacuumFallback(): void {
  if (Date.now() - vacuumLaunchAt >= VACUUM_FALLBACK_HARD_MS && !isAppBusy()) {
    void runVacuumWithEvidence('兜底·硬上限(前台执行)')
    return
  }
  if (!vacuumDeferLogged) {
    vacuumDeferLogged = true
    fileLogger.warn('DB-LOCK', 'VACUUM 兜底到点但用户正在前台操作，已推迟（避免锁库造成"能滑不能点"）', {
      delayMs: VACUUM_FALLBACK_RETRY_MS,
    })
  }
  scheduleVacuumFallback(VACUUM_FALLBACK_RETRY_MS)
}

async function runVacuumWithEvidence(reason: string): Promise<void> {
  const databaseBytes = await getDbFileBytes()
  const startedAt = Date.now()
  if (!(await vacuumDatabase())) return
  const dbMB = Math.round(databaseBytes / 1_048_576)
  fileLogger.warn('DB-LOCK', 'VACUUM 完成', { reason, costMs: Date.now() - startedAt, dbMB })
}

/** Called each time the application is hidden. Cancels the fallback, which is only needed if that never happens. */
export function vacuumWhileHidden(): void {
  clearTimeout(vacuumFallbackTimer)
  // A synchronisation continues while the application is hidden, and would fail if the database was locked for long.
  if (!isAppBusy()) void runVacuumWithEvidence('切后台')
}
