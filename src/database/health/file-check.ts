/** Looks after the database's file before it is opened: what an interrupted maintenance or a damage left behind. */
import { NAMELESS_DATABASE_PATH, platform } from '@/platform'
import { currentDatabase } from '../operations'
import { clearResumeCursors } from '../resume-cursor'
import { clearDatabaseCorruptionMarker, isCorruption, readDatabaseCorruptionMarker } from './guard'
import { readDatabaseStructureBackup } from './kept-structure'
import { copyDamagedDatabase, deletePartialCopies } from './set-aside'
import { VACUUM_BACKUP_PATH } from './vacuum'

const CHECK = 'check'

type Condition = 'missing' | 'damaged' | 'empty' | 'sound'
type Outcome = 'restored' | 'rebuilt' | 'new' | 'deleted'

/** Of a file that was damaged or gone, kept until the person has heard of it: the application may be closed first. */
interface Replacement {
  /** Where the damaged one was set aside. */
  original?: string
  outcome: Outcome
}
const REPLACEMENT_KEY = 'replacedDatabaseFile'
/** Missing until the person has answered what the journal has: for a new file, and after the storage was lost. */
const JOURNAL_CHECKED_KEY = 'journalCheckedForDatabase'
const USUAL_JOURNAL_DAYS = 3
const ALL_JOURNAL_DAYS = 30

const MESSAGES: Record<Outcome, string> = {
  restored: '本地数据文件已损坏，已用数据库维护前的完整备份恢复数据。',
  rebuilt: '本地数据文件已损坏，已重建数据库并转入能读出的数据。请在登录页重新同步数据。',
  new: '本地数据文件已损坏且无法读出，已新建数据库。请在登录页重新同步已上传的数据。',
  deleted:
    '本地数据文件不见了，可能被清理软件当作缓存删除。未上传的记录可能找不回来了。请在登录页重新同步已上传的数据，并把本浏览器加入清理软件的白名单。',
}

const ORIGINAL_KEPT =
  '\n原数据文件已保留，可在“设置-数据找回”中导出或删除。如需找回未上传的数据，请导出原文件，只交给管理员：里面有全部居民的资料。'

/** Without a check only the tables' definitions are read. */
async function examine(path: string, check?: 'quick_check' | 'integrity_check'): Promise<Condition> {
  const { sqlite } = platform
  if (!(await sqlite.exists(path))) return 'missing'
  try {
    await sqlite.open(CHECK, path)
    const tables = await sqlite.query(CHECK, 'SELECT name FROM sqlite_schema LIMIT 1')
    const [answer] = check ? await sqlite.query(CHECK, `PRAGMA ${check}`) : []
    if (check && answer?.[check] !== 'ok') return 'damaged'
    return tables.length ? 'sound' : 'empty'
  } catch (error) {
    if (isCorruption(error)) return 'damaged'
    throw error
  } finally {
    await sqlite.close(CHECK)
  }
}

/** Damage may have changed a text unnoticed: the next synchronisation is to compare every record with the server's. */
async function forgetDigests(path: string): Promise<void> {
  const { sqlite } = platform
  await sqlite.open(CHECK, path)
  try {
    const tables = await sqlite.query(
      CHECK,
      `SELECT one.name FROM sqlite_schema AS one, pragma_table_info(one.name) AS held
       WHERE one.type = 'table' AND held.name = 'digest'`,
    )
    for (const { name } of tables) await sqlite.run(CHECK, `UPDATE ${name} SET digest = NULL`)
  } finally {
    await sqlite.close(CHECK)
  }
}

const isBackupSound = async () => (await examine(VACUUM_BACKUP_PATH, 'quick_check')) === 'sound'

async function prepareReplacement(damaged: string): Promise<Outcome> {
  if (await isBackupSound()) return 'restored'
  const rows = await platform.sqlite
    .salvage(damaged, VACUUM_BACKUP_PATH, readDatabaseStructureBackup())
    .catch((error) => {
      if (isCorruption(error)) return 0
      throw error
    })
  if (!rows || !(await isBackupSound())) return 'new'
  await forgetDigests(VACUUM_BACKUP_PATH)
  return 'rebuilt'
}

async function tellPerson(): Promise<void> {
  const { storage, feedback, files } = platform
  const replacement = storage.get(REPLACEMENT_KEY) as Replacement | undefined
  if (!replacement) return
  const { original, outcome } = replacement
  const wantsFile = await feedback.ask({
    title: '数据文件异常',
    content: MESSAGES[outcome] + (original ? ORIGINAL_KEPT : ''),
    confirm: original ? '导出原文件' : '知道了',
    cancel: original ? '知道了' : false,
  })
  if (original && wantsFile) await files.offerDownload(original, original.replace(/.*\//, ''))
  storage.remove(REPLACEMENT_KEY)
}

async function remember(replacement: Replacement): Promise<void> {
  const { storage } = platform
  // When an earlier start was ended at this point, the file in place is half a copy, and the original is the earlier one.
  storage.set(REPLACEMENT_KEY, storage.get(REPLACEMENT_KEY) ?? replacement)
  storage.remove(JOURNAL_CHECKED_KEY)
  await storage.flush().catch(() => {})
}

async function mend(damaged: string): Promise<void> {
  const { sqlite, files } = platform
  const original = await copyDamagedDatabase(damaged)
  let outcome: Outcome
  try {
    outcome = await prepareReplacement(damaged)
  } catch (error) {
    // The file is still in its place, and each further start would leave another copy.
    await files.remove(original)
    throw error
  }
  await remember({ original, outcome })
  if (outcome === 'new') await sqlite.remove(currentDatabase.path)
  else await sqlite.copy(VACUUM_BACKUP_PATH, currentDatabase.path)
}

/** Fails, and leaves the file as it is, when it can't be told whether the file is damaged. */
export async function checkDatabaseFile(): Promise<void> {
  const { sqlite } = platform
  await deletePartialCopies()
  const hasBackup = await sqlite.exists(VACUUM_BACKUP_PATH)
  const suspected = readDatabaseCorruptionMarker() ? 'integrity_check' : undefined
  const condition = await examine(currentDatabase.path, hasBackup ? 'quick_check' : suspected)
  // A download that was interrupted must not go on behind pages whose records are gone.
  if (condition !== 'sound') clearResumeCursors()
  if (condition === 'damaged') await mend(currentDatabase.path)
  else if (condition === 'missing' && (await sqlite.exists(NAMELESS_DATABASE_PATH)))
    await mend(NAMELESS_DATABASE_PATH)
  // An earlier start was ended while it put the backup in place.
  else if (condition !== 'sound' && (await isBackupSound()))
    await sqlite.copy(VACUUM_BACKUP_PATH, currentDatabase.path)
  else if (condition === 'missing' && readDatabaseStructureBackup()) await remember({ outcome: 'deleted' })
  // Whatever was written since the backup is in the file that has just passed.
  await sqlite.remove(VACUUM_BACKUP_PATH)
  await sqlite.remove(NAMELESS_DATABASE_PATH)
  clearDatabaseCorruptionMarker()
  void tellPerson()
}

/** How far back the journal may hold what is missing: damage costs more than a crash. */
export const getJournalDaysToCheck = (): number =>
  platform.storage.get(JOURNAL_CHECKED_KEY) ? USUAL_JOURNAL_DAYS : ALL_JOURNAL_DAYS

export const markJournalChecked = (): void => platform.storage.set(JOURNAL_CHECKED_KEY, true)
