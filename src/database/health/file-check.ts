/** Looks after the database's file before it is opened: what an interrupted maintenance or a damage left behind. */
import { formatDate } from '@/common/dates'
import { platform } from '@/platform'
import { connection } from '../operations'
import { clearDatabaseCorruptionMarker, isCorruption, readDatabaseCorruptionMarker } from './guard'
import { BACKUP_PATH } from './vacuum'

const CHECK = 'check'

type Condition = 'missing' | 'damaged' | 'empty' | 'sound'
type Outcome = 'restored' | 'rebuilt' | 'new'

const MESSAGES: Record<Outcome, string> = {
  restored: '本地数据文件已损坏，已用数据库维护前的完整备份恢复数据。',
  rebuilt: '本地数据文件已损坏，已重建数据库并转入能读出的数据。请登录后重新同步数据。',
  new: '本地数据文件已损坏且无法读出，已新建数据库。已上传的数据登录后会自动同步回来。',
}

/** Opens a file for some work; `undefined` when the file turns out to be damaged. */
async function withFile<T>(path: string, work: () => Promise<T>): Promise<T | undefined> {
  const { sqlite } = platform
  try {
    await sqlite.open(CHECK, path)
    return await work()
  } catch (error) {
    if (isCorruption(error)) return undefined
    throw error
  } finally {
    await sqlite.close(CHECK)
  }
}

/** Without a check only the tables' definitions are read. */
async function examine(path: string, check?: 'quick_check' | 'integrity_check'): Promise<Condition> {
  const { sqlite } = platform
  if (!(await sqlite.exists(path))) return 'missing'
  const condition = await withFile<Condition>(path, async () => {
    const tables = await sqlite.query(CHECK, 'SELECT name FROM sqlite_schema LIMIT 1')
    const [answer] = check ? await sqlite.query(CHECK, `PRAGMA ${check}`) : []
    if (check && answer?.[check] !== 'ok') return 'damaged'
    return tables.length ? 'sound' : 'empty'
  })
  return condition ?? 'damaged'
}

async function restoreBackup(): Promise<boolean> {
  if ((await examine(BACKUP_PATH, 'quick_check')) !== 'sound') return false
  await platform.sqlite.copy(BACKUP_PATH, connection.path)
  return true
}

/** When only indexes or free pages are damaged, which is common, no record is lost. */
const backUpWhatIsReadable = () =>
  withFile(connection.path, async () => {
    await platform.sqlite.run(CHECK, 'REINDEX')
    await platform.sqlite.copy(connection.path, BACKUP_PATH)
    return true
  })

async function replaceFile(): Promise<Outcome> {
  if (await restoreBackup()) return 'restored'
  if ((await backUpWhatIsReadable()) && (await restoreBackup())) return 'rebuilt'
  await platform.sqlite.remove(connection.path)
  return 'new'
}

async function tellPerson(outcome: Outcome, original: string): Promise<void> {
  const wantsFile = await platform.feedback.ask({
    title: '数据文件异常',
    content: `${MESSAGES[outcome]}\n原数据文件已保留。如需找回未上传的数据，请导出原文件并联系管理员。`,
    confirm: '导出原文件',
    cancel: '知道了',
  })
  if (wantsFile) await platform.files.offerDownload(original, original.replace(/.*\//, ''))
}

async function mend(): Promise<void> {
  const { sqlite, files } = platform
  const original = `damaged/korvel-${formatDate(new Date(), 'YYYYmmdd-HHMMSS')}.db`
  await sqlite.saveToDocuments(connection.path, original)
  try {
    void tellPerson(await replaceFile(), original)
  } catch (error) {
    // The file is still in its place, and each further start would leave another copy.
    await files.remove(original)
    throw error
  }
}

/** Fails, and leaves the file as it is, when it can't be told whether the file is damaged. */
export async function checkDatabaseFile(): Promise<void> {
  const { sqlite } = platform
  const hasBackup = await sqlite.exists(BACKUP_PATH)
  const suspected = readDatabaseCorruptionMarker() ? 'integrity_check' : undefined
  const condition = await examine(connection.path, hasBackup ? 'quick_check' : suspected)
  if (condition === 'damaged') await mend()
  // An earlier start was ended while it put the backup in place.
  else if (hasBackup && condition !== 'sound') await restoreBackup()
  // Whatever was written since the backup is in the file that has just passed.
  await sqlite.remove(BACKUP_PATH)
  clearDatabaseCorruptionMarker()
}
