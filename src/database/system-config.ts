/** Stores settings in the table `system_config` as well, in case the device clears the key-value storage. */
import { maskSecrets } from '@/common/mask'
import { isBlank } from '@/common/values'
import { platform } from '@/platform'
import { sqlModel } from './connection'
import { runQueuedSqliteWriteStatement } from './write-queue'

const COPIED_SETTING_KEYS = ['setOptions', 'loginInfo', 'sysWebUrl']

const writeConfigRow = (key: string, text: string) =>
  runQueuedSqliteWriteStatement(
    'REPLACE INTO system_config (config_key, config_value, update_time) VALUES (?, ?, ?)',
    [key, text, Date.now()],
  )

/** Saves a setting in the storage and in the table. Returns false if the table can't be written. */
export async function saveSystemConfig(key: string, value: unknown): Promise<boolean> {
  try {
    const text = JSON.stringify(value)
    platform.storage.set(key, text)
    await writeConfigRow(key, text)
    return true
  } catch (error) {
    console.error(`[SystemConfig] 保存失败: ${key}`, maskSecrets(error))
    return false
  }
}

async function readConfigText(key: string): Promise<unknown> {
  try {
    const rows = await sqlModel('SELECT config_value FROM system_config WHERE config_key = ?', [key])
    return rows[0]?.config_value
  } catch (error) {
    console.error(`[SystemConfig] 读取失败: ${key}`, maskSecrets(error))
    return undefined
  }
}

function parseConfig<T>(key: string, storedValue: unknown): T | undefined {
  if (isBlank(storedValue)) return undefined
  if (typeof storedValue !== 'string') return storedValue as T
  try {
    return JSON.parse(storedValue)
  } catch {
    // The parser's message isn't logged: it quotes the text, which may contain the login.
    console.error(`[SystemConfig] ${key} 的内容不是合法 JSON`)
    return undefined
  }
}

/** Prefers the table's value and copies it to the storage. Falls back to the storage, then to `fallback`. */
export async function getSystemConfig<T>(key: string, fallback?: T): Promise<T | undefined> {
  const storedText = await readConfigText(key)
  const tableValue = parseConfig<T>(key, storedText)
  if (tableValue === undefined) return parseConfig<T>(key, platform.storage.get(key)) ?? fallback
  platform.storage.set(key, storedText)
  return tableValue
}

/** Copies the settings from the storage to the table. */
export async function syncLocalToSQLite(): Promise<void> {
  for (const key of COPIED_SETTING_KEYS) {
    const storedValue = platform.storage.get(key)
    if (!storedValue) continue
    try {
      await writeConfigRow(key, typeof storedValue === 'string' ? storedValue : JSON.stringify(storedValue))
    } catch (error) {
      console.error(`[SystemConfig] 同步 ${key} 失败:`, maskSecrets(error))
    }
  }
}
