/** Checks the database file before it is opened. Replaces a damaged file, and finishes an interrupted maintenance. */
import { NAMELESS_DATABASE_PATH, platform } from '@/platform'
import { logDatabaseError } from '../migrations/structure'
import { currentDatabase } from '../operations'
import { clearResumeCursors } from '../resume-cursor'
import { copyDamagedDatabase, deletePartialCopies } from './damaged-databases'
import { clearDatabaseCorruptionMarker, isCorruption, readDatabaseCorruptionMarker } from './guard'
import { readDatabaseStructureBackup } from './structure-backup'
import { VACUUM_BACKUP_PATH } from './vacuum'

const CHECK_CONNECTION_NAME = 'check'

type FileCondition = 'missing' | 'damaged' | 'empty' | 'sound'
type ReplacementOutcome = 'restored' | 'rebuilt' | 'new' | 'deleted'

/**
 * Describes a replaced database file. Stored until the doctor has answered the message about it, because the application
 * may be closed before.
 */
interface FileReplacement {
  /** Path of the copy of the damaged file. */
  original?: string
  outcome: ReplacementOutcome
}
const FILE_REPLACEMENT_KEY = 'replacedDatabaseFile'
/** Set after a search of the journal if no record is missing any more. Removed when the database file is replaced. */
const JOURNAL_CHECKED_KEY = 'journalCheckedForDatabase'
const DEFAULT_JOURNAL_DAYS = 3
const MAX_JOURNAL_DAYS = 30

const OUTCOME_MESSAGES: Record<ReplacementOutcome, string> = {
  restored: '本地数据文件已损坏，已用数据库维护前的完整备份恢复数据。',
  rebuilt: '本地数据文件已损坏，已重建数据库并转入能读出的数据。请在登录页重新同步数据。',
  new: '本地数据文件已损坏且无法读出，已新建数据库。请在登录页重新同步已上传的数据。',
  deleted:
    '本地数据文件不见了，可能被清理软件当作缓存删除。未上传的记录可能找不回来了。请在登录页重新同步已上传的数据，并把本浏览器加入清理软件的白名单。',
}

const ORIGINAL_KEPT_MESSAGE =
  '\n原数据文件已保留，可在“设置-数据找回”中导出或删除。如需找回未上传的数据，请导出原文件，只交给管理员：里面有全部居民的资料。'

/** Without `check`, SQLite only reads the definitions of the tables. */
async function examineDatabaseFile(
  path: string,
  check?: 'quick_check' | 'integrity_check',
): Promise<FileCondition> {
  const { sqlite } = platform
  if (!(await sqlite.exists(path))) return 'missing'
  try {
    await sqlite.open(CHECK_CONNECTION_NAME, path)
    const tables = await sqlite.query(CHECK_CONNECTION_NAME, 'SELECT name FROM sqlite_schema LIMIT 1')
    const [checkResult] = check ? await sqlite.query(CHECK_CONNECTION_NAME, `PRAGMA ${check}`) : []
    if (check && checkResult?.[check] !== 'ok') return 'damaged'
    return tables.length ? 'sound' : 'empty'
  } catch (error) {
    if (isCorruption(error)) return 'damaged'
    throw error
  } finally {
    await sqlite.close(CHECK_CONNECTION_NAME)
  }
}

/**
 * Deletes the digests, so that the next synchronisation compares every record with the server's: damage may have changed
 * texts unnoticed.
 */
async function clearDigests(path: string): Promise<void> {
  const { sqlite } = platform
  await sqlite.open(CHECK_CONNECTION_NAME, path)
  try {
    const tables = await sqlite.query(
      CHECK_CONNECTION_NAME,
      `SELECT one.name FROM sqlite_schema AS one, pragma_table_info(one.name) AS held
       WHERE one.type = 'table' AND held.name = 'digest'`,
    )
    for (const { name } of tables) await sqlite.run(CHECK_CONNECTION_NAME, `UPDATE ${name} SET digest = NULL`)
  } finally {
    await sqlite.close(CHECK_CONNECTION_NAME)
  }
}

const isBackupSound = async () => (await examineDatabaseFile(VACUUM_BACKUP_PATH, 'quick_check')) === 'sound'

async function prepareReplacement(damagedPath: string): Promise<ReplacementOutcome> {
  if (await isBackupSound()) return 'restored'
  const salvagedCount = await platform.sqlite
    .salvage(damagedPath, VACUUM_BACKUP_PATH, readDatabaseStructureBackup())
    .catch((error) => {
      if (isCorruption(error)) return 0
      throw error
    })
  if (!salvagedCount || !(await isBackupSound())) return 'new'
  await clearDigests(VACUUM_BACKUP_PATH)
  return 'rebuilt'
}

async function showReplacementMessage(): Promise<void> {
  const { storage, feedback, files } = platform
  const replacement = storage.get(FILE_REPLACEMENT_KEY) as FileReplacement | undefined
  if (!replacement) return
  const { original: originalPath, outcome } = replacement
  const shouldExport = await feedback.ask({
    title: '数据文件异常',
    content: OUTCOME_MESSAGES[outcome] + (originalPath ? ORIGINAL_KEPT_MESSAGE : ''),
    confirm: originalPath ? '导出原文件' : '知道了',
    cancel: originalPath ? '知道了' : false,
  })
  if (originalPath && shouldExport) await files.offerDownload(originalPath, originalPath.replace(/.*\//, ''))
  storage.remove(FILE_REPLACEMENT_KEY)
}

async function saveReplacement(replacement: FileReplacement): Promise<void> {
  const { storage } = platform
  // Keeps an existing entry, because it names the original file. If an earlier start was interrupted, the file that is
  // replaced now is only part of a copy.
  storage.set(FILE_REPLACEMENT_KEY, storage.get(FILE_REPLACEMENT_KEY) ?? replacement)
  storage.remove(JOURNAL_CHECKED_KEY)
  await storage.flush().catch(() => {})
}

async function replaceDamagedFile(damagedPath: string): Promise<void> {
  const { sqlite, files } = platform
  const copyPath = await copyDamagedDatabase(damagedPath)
  let outcome: ReplacementOutcome
  try {
    outcome = await prepareReplacement(damagedPath)
  } catch (error) {
    // Deletes the copy: the damaged file stays in place, so every further start would add another one.
    await files.remove(copyPath)
    throw error
  }
  await saveReplacement({ original: copyPath, outcome })
  if (outcome === 'new') await sqlite.remove(currentDatabase.path)
  else await sqlite.copy(VACUUM_BACKUP_PATH, currentDatabase.path)
}

/** Throws and leaves the file unchanged if it can't tell whether the file is damaged. */
export async function checkDatabaseFile(): Promise<void> {
  const { sqlite } = platform
  await deletePartialCopies().catch((error) => logDatabaseError('未完成的副本未能删除', error))
  const hasBackup = await sqlite.exists(VACUUM_BACKUP_PATH)
  const integrityCheck = readDatabaseCorruptionMarker() ? 'integrity_check' : undefined
  const fileCondition = await examineDatabaseFile(
    currentDatabase.path,
    hasBackup ? 'quick_check' : integrityCheck,
  )
  // Downloads start again at the first page, because records of earlier pages may be lost.
  if (fileCondition !== 'sound') clearResumeCursors()
  if (fileCondition === 'damaged') await replaceDamagedFile(currentDatabase.path)
  else if (fileCondition === 'missing' && (await sqlite.exists(NAMELESS_DATABASE_PATH)))
    await replaceDamagedFile(NAMELESS_DATABASE_PATH)
  // Restores the backup if an earlier start was interrupted while doing so.
  else if (fileCondition !== 'sound' && (await isBackupSound()))
    await sqlite.copy(VACUUM_BACKUP_PATH, currentDatabase.path)
  else if (fileCondition === 'missing' && readDatabaseStructureBackup())
    await saveReplacement({ outcome: 'deleted' })
  // The backup isn't needed any more: the checked file has all later writes, too.
  await sqlite.remove(VACUUM_BACKUP_PATH)
  await sqlite.remove(NAMELESS_DATABASE_PATH)
  clearDatabaseCorruptionMarker()
  void showReplacementMessage()
}

/**
 * Returns how many days of the journal to search for missing records. After the database file was replaced, older
 * records may be missing, too.
 */
export const getJournalDaysToCheck = (): number =>
  platform.storage.get(JOURNAL_CHECKED_KEY) ? DEFAULT_JOURNAL_DAYS : MAX_JOURNAL_DAYS

export const markJournalChecked = (): void => platform.storage.set(JOURNAL_CHECKED_KEY, true)
