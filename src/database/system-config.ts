/**
 * The most important records of key-value storage have a second home in the table `system_config` of the local
 * database, so that they outlive a storage that the device cleared.
 */
import { maskSecrets } from '@/common/mask'
import { isBlank } from '@/common/values'
import { platform } from '@/platform'
import { sqlModel } from './connection'
import { runQueuedSqliteWriteStatement } from './write-queue'

const COPIED_KEYS = ['setOptions', 'loginInfo', 'sysWebUrl']

const writeRow = (key: string, text: string) =>
  runQueuedSqliteWriteStatement(
    'REPLACE INTO system_config (config_key, config_value, update_time) VALUES (?, ?, ?)',
    [key, text, Date.now()],
  )

/** False when the table missed the write; the storage has the value all the same. */
export async function saveSystemConfig(key: string, value: unknown): Promise<boolean> {
  try {
    const text = JSON.stringify(value)
    platform.storage.set(key, text)
    await writeRow(key, text)
    return true
  } catch (error) {
    console.error(`[SystemConfig] 保存失败: ${key}`, maskSecrets(error))
    return false
  }
}

async function readRow(key: string): Promise<unknown> {
  try {
    const rows = await sqlModel('SELECT config_value FROM system_config WHERE config_key = ?', [key])
    return rows[0]?.config_value
  } catch (error) {
    console.error(`[SystemConfig] 读取失败: ${key}`, maskSecrets(error))
    return undefined
  }
}

function parse<T>(key: string, stored: unknown): T | undefined {
  if (isBlank(stored)) return undefined
  if (typeof stored !== 'string') return stored as T
  try {
    return JSON.parse(stored)
  } catch {
    // The parser's own message quotes the text, which may be the login's.
    console.error(`[SystemConfig] ${key} 的内容不是合法 JSON`)
    return undefined
  }
}

/** The table's value, which then also stands in the storage; without one the storage's, else the fallback. */
export async function getSystemConfig<T>(key: string, fallback?: T): Promise<T | undefined> {
  const row = await readRow(key)
  const fromTable = parse<T>(key, row)
  if (fromTable === undefined) return parse<T>(key, platform.storage.get(key)) ?? fallback
  platform.storage.set(key, row)
  return fromTable
}

/** Fills the table from the storage. */
export async function syncLocalToSQLite(): Promise<void> {
  for (const key of COPIED_KEYS) {
    const stored = platform.storage.get(key)
    if (!stored) continue
    try {
      await writeRow(key, typeof stored === 'string' ? stored : JSON.stringify(stored))
    } catch (error) {
      console.error(`[SystemConfig] 同步 ${key} 失败:`, maskSecrets(error))
    }
  }
}
