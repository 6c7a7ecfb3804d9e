/** Gives the space of deleted records back to the device. */
import { timeSince } from '@/common/dates'
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { DATABASE_PAGE_SIZE, platform } from '@/platform'
import { sqlModel } from '../connection'
import { currentDatabase } from '../operations'
import { enqueueSqliteWriteTask } from '../write-queue'
import { runWithoutTimeouts } from './guard'
import { backUpDatabaseStructure } from './kept-structure'

/** Left behind only when compacting was interrupted or went wrong; the next start decides what becomes of it. */
export const VACUUM_BACKUP_PATH = '_doc/korvel.db.pre-vacuum-backup'

const LAST_ATTEMPT_KEY = 'dbVacuumAttemptAt'
const LAST_DONE_KEY = 'dbVacuumDoneAt'
/** It rewrites the whole file twice, which flash memory and battery feel, for the deletions of a few days. */
const MIN_INTERVAL_MS = 7 * 24 * 3_600_000
const MIN_BYTES = 50 * 1_048_576
/** Of the file. Less isn't worth it either. */
const LEAST_FREE = 0.1
/** The backup, the new file, and the pages of the old one that SQLite keeps until the new ones are in their place. */
const FILES_MEANWHILE = 3

export async function getDbSize(): Promise<{ totalPages: number; pageSize: number }> {
  const [pages] = await sqlModel('PRAGMA page_count')
  const [size] = await sqlModel('PRAGMA page_size')
  return { totalPages: Number(pages?.page_count ?? 0), pageSize: Number(size?.page_size ?? 0) }
}

/** 0 when it can't be told. */
export async function getDbFileBytes(): Promise<number> {
  try {
    const { totalPages, pageSize } = await getDbSize()
    return totalPages * pageSize
  } catch {
    return 0
  }
}

async function vacuum(): Promise<void> {
  const { sqlite } = platform
  // SQLite would otherwise build the new file in memory, which a tablet may not have.
  await sqlite.run(currentDatabase.name, 'PRAGMA temp_store = FILE')
  try {
    await sqlite.run(currentDatabase.name, 'VACUUM')
  } finally {
    await sqlite.run(currentDatabase.name, 'PRAGMA temp_store = DEFAULT')
  }
}

async function quickCheck(): Promise<string> {
  const [row] = await platform.sqlite.query(currentDatabase.name, 'PRAGMA quick_check;')
  return String(Object.values(row ?? {})[0] ?? 'quick_check 无返回')
}

function reportDamage(answer: string): void {
  fileLogger.error(
    'DB-HEALTH',
    `VACUUM 后 quick_check 未通过：${answer}（已保留 korvel.db.pre-vacuum-backup，重启后自动还原）`,
  )
  void platform.feedback.ask({
    title: '数据库维护未完成',
    content:
      '检测到空间回收后数据校验未通过，已保留维护前的完整备份。\n请完全退出并重新打开应用，应用会自动恢复数据。',
    confirm: '知道了',
    cancel: false,
  })
}

async function isWorthwhile(minBytes: number): Promise<boolean> {
  const { totalPages, pageSize } = await getDbSize()
  if (totalPages * pageSize < minBytes) return false
  const [free] = await sqlModel('PRAGMA freelist_count')
  return pageSize !== DATABASE_PAGE_SIZE || Number(free?.freelist_count) >= totalPages * LEAST_FREE
}

/** Runs as one task of the write queue, so that the backup holds every write and none falls in between. */
async function compact(): Promise<boolean> {
  const { sqlite, storage } = platform
  if ((await storage.freeBytes()) < (await getDbFileBytes()) * FILES_MEANWHILE) {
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
  const [run] = await Promise.allSettled([vacuum()])
  const answer = await quickCheck()
  if (answer.toLowerCase() !== 'ok') {
    reportDamage(answer)
    return false
  }
  // The file is sound, compacted or as it was, and the space may be needed for today's photographs.
  await sqlite.remove(VACUUM_BACKUP_PATH)
  if (run.status === 'rejected') throw run.reason
  storage.set(LAST_DONE_KEY, Date.now())
  await backUpDatabaseStructure()
  return true
}

interface VacuumOptions {
  /** Whenever it last ran, and however little there is to gain. */
  force?: boolean
  minBytes?: number
}

/** True when the file was compacted and passed its check; never fails. */
export async function vacuumDatabase({
  force = false,
  minBytes = MIN_BYTES,
}: VacuumOptions = {}): Promise<boolean> {
  const { storage } = platform
  const lastAttempt = Number(storage.get(LAST_ATTEMPT_KEY)) || 0
  if (!force && timeSince(lastAttempt) < MIN_INTERVAL_MS) return false
  // It stays whatever comes of it: a device that is full today is full at the next hiding, too.
  storage.set(LAST_ATTEMPT_KEY, Date.now())
  try {
    if (!force && !(await isWorthwhile(minBytes))) return false
    return await enqueueSqliteWriteTask(() => runWithoutTimeouts(compact))
  } catch (error) {
    fileLogger.error('DB-HEALTH', 'VACUUM 失败（若已复制备份，重启后启动预检会自动还原）', {
      message: errorText(error),
    })
    return false
  }
}
