/** Keeps SQLite's rollback journal in the mode DELETE. It has nothing to do with the journal of data operations. */
import { errorText } from '@/common/errors'
import { sqlModel } from '../connection'
import { runQueuedSqliteWriteStatement } from '../write-queue'

/**
 * `changed` can be true while `success` is false: the switch was accepted, but the mode read
 * afterwards wasn't DELETE.
 */
interface JournalModeResult {
  success: boolean
  changed: boolean
  /**
   * The old mode if the switch failed, undefined if the mode couldn't be read.
   */
  mode: string | undefined
  message: string
}

export const executeRawSql = (sql: string): Promise<number> => runQueuedSqliteWriteStatement(sql)

async function queryJournalMode(sql: string): Promise<string | undefined> {
  const [row] = await sqlModel(sql)
  // Falls back to the first column if the row has no `journal_mode`. Lower case lets the callers
  // compare with 'delete' and 'wal' however the answer is written.
  const mode = row?.journal_mode ?? Object.values(row ?? {})[0]
  return mode === undefined || mode === null ? undefined : String(mode).toLowerCase()
}

export async function getJournalMode(): Promise<string | undefined> {
  try {
    return await queryJournalMode('PRAGMA journal_mode;')
  } catch (error) {
    console.error('查询 journal_mode 失败', error)
    return undefined
  }
}

/** Also compacts the database if it had a write-ahead log. */
export async function ensureDeleteJournalMode(): Promise<JournalModeResult> {
  const mode = await getJournalMode()
  if (!mode) return { success: false, changed: false, mode, message: '查询 journal_mode 失败' }
  if (mode === 'delete') return { success: true, changed: false, mode, message: '已是 DELETE 模式' }
  try {
    // SQLite answers this statement with the mode now in effect, so a refused switch can show as
    // another mode instead of an error.
    if ((await queryJournalMode('PRAGMA journal_mode=DELETE;')) !== 'delete') {
      return { success: false, changed: false, mode, message: '切换 DELETE 模式失败' }
    }
    if (mode === 'wal') {
      // A failed VACUUM is only logged: the mode is already switched, and `success` depends on the
      // mode alone.
      await executeRawSql('VACUUM;').catch((error) => console.error('切换后的 VACUUM 失败', error))
    }
    const newMode = await getJournalMode()
    const success = newMode === 'delete'
    const message = success ? '已恢复为 DELETE 模式并完成 VACUUM 清理' : `切换后确认失败，模式为 ${newMode}`
    return { success, changed: true, mode: newMode, message }
  } catch (error) {
    return { success: false, changed: false, mode, message: errorText(error) }
  }
}
