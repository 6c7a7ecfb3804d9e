/** Which version the database has, and which migrations it has been through. */
import { sqlModel } from '@/database/connection'
import { runQueuedSqliteWriteStatement as executeSql, runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'

const FIRST_VERSION = '1.0.0'
const STORAGE_KEY = 'dbMigrationVersion'
const MARK_APPLIED =
  'INSERT OR REPLACE INTO schema_migrations (version, description, applied_at) VALUES (?, ?, ?)'

export interface Version {
  version: string
  description: string
}

const partsOf = (version: string) => version.split('.').map((part) => Number(part) || 0)

/** -1, 0 or 1. Parts count as numbers, so 1.0.10 is greater than 1.0.9; a missing part counts as 0. */
export function compareVersions(a: string, b: string): number {
  const left = partsOf(a)
  const right = partsOf(b)
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}

export const latestVersionOf = (versions: Iterable<string>): string | undefined =>
  [...versions].sort(compareVersions).at(-1)

export async function ensureVersionTable(): Promise<void> {
  try {
    await executeSql(
      'CREATE TABLE IF NOT EXISTS schema_version (id INTEGER PRIMARY KEY, version TEXT NOT NULL)',
    )
    await executeSql('INSERT OR IGNORE INTO schema_version (id, version) VALUES (1, ?)', [FIRST_VERSION])
  } catch (error) {
    console.error('初始化版本表失败:', error)
  }
}

async function readVersion(failure: string): Promise<string | undefined> {
  await ensureVersionTable()
  try {
    const [row] = await sqlModel<{ version: string }>('SELECT version FROM schema_version WHERE id = 1')
    return row?.version
  } catch (error) {
    console.error(failure, error)
    return undefined
  }
}

export const getRecordedSchemaVersion = async (): Promise<string> =>
  (await readVersion('读取 schema_version 失败:')) || FIRST_VERSION

/** The version to show; when the table can't be read, the one that the storage remembers. */
export const getMigrationVersion = async (): Promise<string> =>
  (await readVersion('读取数据库版本失败，使用本地存储:')) ||
  String(platform.storage.get(STORAGE_KEY) || FIRST_VERSION)

export async function setMigrationVersion(version: string): Promise<void> {
  await ensureVersionTable()
  try {
    await executeSql('REPLACE INTO schema_version (id, version) VALUES (1, ?)', [version])
  } catch (error) {
    console.error('写入数据库版本失败:', error)
  }
  platform.storage.set(STORAGE_KEY, version)
}

export async function ensureMigrationLedger(): Promise<boolean> {
  try {
    await executeSql(
      'CREATE TABLE IF NOT EXISTS schema_migrations (version TEXT PRIMARY KEY NOT NULL, description TEXT, applied_at INTEGER)',
    )
    return true
  } catch (error) {
    console.error('创建迁移台账失败:', error)
    return false
  }
}

/** None when the ledger can't be read. */
export async function getAppliedVersions(): Promise<Set<string> | undefined> {
  await ensureMigrationLedger()
  try {
    const rows = await sqlModel<{ version: string }>('SELECT version FROM schema_migrations')
    return new Set(rows.map(({ version }) => version))
  } catch (error) {
    console.error('读取迁移台账失败:', error)
    return undefined
  }
}

export async function markMigrationApplied(version: string, description = ''): Promise<boolean> {
  await ensureMigrationLedger()
  try {
    await executeSql(MARK_APPLIED, [version, description, Date.now()])
    return true
  } catch (error) {
    console.error(`记录迁移 ${version} 失败:`, error)
    return false
  }
}

/** Databases older than the ledger only know their version: everything up to it has been applied. */
export async function backfillLedgerFromScalar(known: readonly Version[]): Promise<void> {
  const applied = await getAppliedVersions()
  if (applied?.size !== 0) return
  const recorded = await getRecordedSchemaVersion()
  const past = known.filter(({ version }) => compareVersions(version, recorded) <= 0)
  try {
    await runInTransaction((tx) =>
      tx.runMany(
        MARK_APPLIED,
        past.map(({ version, description }) => [version, description, Date.now()]),
      ),
    )
  } catch (error) {
    console.error('迁移台账回填失败:', error)
  }
}
