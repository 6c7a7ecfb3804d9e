/** Compacts the database file, to free the space of deleted records. */
import { timeSince } from '@/common/dates'
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { DATABASE_PAGE_SIZE, platform } from '@/platform'
import { sqlModel } from '../connection'
import { currentDatabase } from '../operations'
import { enqueueSqliteWriteTask } from '../write-queue'
import { runWithoutTimeouts } from './guard'
import { backUpDatabaseStructure } from './structure-backup'

/**
 * Path of the backup that is made before compacting. The backup remains only if compacting was interrupted or damaged
 * the file. The next start then restores or deletes it.
 */
export const VACUUM_BACKUP_PATH = '_doc/korvel.db.pre-vacuum-backup'

const LAST_ATTEMPT_KEY = 'dbVacuumAttemptAt'
const LAST_SUCCESS_KEY = 'dbVacuumDoneAt'
/**
 * Compacting writes the whole file twice, which strains flash memory and battery. It isn't worth it for the deletions of
 * a few days.
 */
const MIN_VACUUM_INTERVAL_MS = 7 * 24 * 3_600_000
const MIN_FILE_BYTES = 50 * 1_048_576
/** Compacting is worthwhile if at least this share of the file is free. */
const MIN_FREE_SHARE = 0.1
/** Space for the backup, the new file, and the old pages that SQLite keeps until the new ones are in place. */
const REQUIRED_SPACE_FACTOR = 3

export async function getDbSize(): Promise<{ totalPages: number; pageSize: number }> {
  const [pages] = await sqlModel('PRAGMA page_count')
  const [size] = await sqlModel('PRAGMA page_size')
  return { totalPages: Number(pages?.page_count ?? 0), pageSize: Number(size?.page_size ?? 0) }
}

/** Returns 0 if the size can't be read. */
export async function getDbFileBytes(): Promise<number> {
  try {
    const { totalPages, pageSize } = await getDbSize()
    return totalPages * pageSize
  } catch {
    return 0
  }
}

async function runVacuum(): Promise<void> {
  const { sqlite } = platform
  // By default, SQLite builds the new file in memory, of which a tablet may have too little.
  await sqlite.run(currentDatabase.name, 'PRAGMA temp_store = FILE')
  try {
    await sqlite.run(currentDatabase.name, 'VACUUM')
  } finally {
    await sqlite.run(currentDatabase.name, 'PRAGMA temp_store = DEFAULT')
  }
}

async function runQuickCheck(): Promise<string> {
  const [row] = await platform.sqlite.query(currentDatabase.name, 'PRAGMA quick_check;')
  return String(Object.values(row ?? {})[0] ?? 'quick_check 无返回')
}

function reportDamage(checkResult: string): void {
  fileLogger.error(
    'DB-HEALTH',
    `VACUUM 后 quick_check 未通过：${checkResult}（已保留 korvel.db.pre-vacuum-backup，重启后自动还原）`,
  )
  void platform.feedback.ask({
    title: '数据库维护未完成',
    content:
      '检测到空间回收后数据校验未通过，已保留维护前的完整备份。\n请完全退出并重新打开应用，应用会自动恢复数据。',
    confirm: '知道了',
    cancel: false,
  })
}

async function isCompactingWorthwhile(minBytes: number): Promise<boolean> {
  const { totalPages, pageSize } = await getDbSize()
  if (totalPages * pageSize < minBytes) return false
  const [freePages] = await sqlModel('PRAGMA freelist_count')
  return pageSize !== DATABASE_PAGE_SIZE || Number(freePages?.freelist_count) >= totalPages * MIN_FREE_SHARE
}

/** Runs as one task of the write queue, so that no write comes between the backup and the compacting. */
async function compactDatabase(): Promise<boolean> {
  const { sqlite, storage } = platform
  if ((await storage.freeBytes()) < (await getDbFileBytes()) * REQUIRED_SPACE_FACTOR) {
    fileLogger.warn('DB-HEALTH', '设备空间不足，已跳过本次 VACUUM（主库未动）')
    return false
  }
  try {
    await sqlite.copy(currentDatabase.path, VACUUM_BACKUP_PATH)
  } catch (error) {
    fileLogger.error('DB-HEALTH', 'VACUUM 前备份失败，已跳过本次 VACUUM（主库未动）', {
      message: errorText(error),
    })
    return false
  }
  const [vacuumResult] = await Promise.allSettled([runVacuum()])
  const checkResult = await runQuickCheck()
  if (checkResult.toLowerCase() !== 'ok') {
    reportDamage(checkResult)
    return false
  }
  // Deletes the backup: the file is intact, compacted or not, and new photos may need the space.
  await sqlite.remove(VACUUM_BACKUP_PATH)
  if (vacuumResult.status === 'rejected') throw vacuumResult.reason
  storage.set(LAST_SUCCESS_KEY, Date.now())
  await backUpDatabaseStructure()
  return true
}

interface VacuumOptions {
  /** Compacts the file even if that was done recently or frees little space. */
  force?: boolean
  minBytes?: number
}

/** Returns true if the file was compacted and has passed its check. Never fails. */
export async function vacuumDatabase({
  force = false,
  minBytes = MIN_FILE_BYTES,
}: VacuumOptions = {}): Promise<boolean> {
  const { storage } = platform
  const lastAttemptTime = Number(storage.get(LAST_ATTEMPT_KEY)) || 0
  if (!force && timeSince(lastAttemptTime) < MIN_VACUUM_INTERVAL_MS) return false
  // Failed attempts count, too: a full device would fail again each time the application is hidden.
  storage.set(LAST_ATTEMPT_KEY, Date.now())
  try {
    if (!force && !(await isCompactingWorthwhile(minBytes))) return false
    return await enqueueSqliteWriteTask(() => runWithoutTimeouts(compactDatabase))
  } catch (error) {
    fileLogger.error('DB-HEALTH', 'VACUUM 失败（若已复制备份，重启后启动预检会自动还原）', {
      message: errorText(error),
    })
    return false
  }
}
