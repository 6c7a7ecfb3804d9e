/** Which version the database has, and which migrations it has been through. */
import { queryWithoutWaiting as sqlModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { platform } from '@/platform'
import { logDatabaseError } from './structure'

const FIRST_VERSION = '1.0.0'
const STORAGE_KEY = 'dbMigrationVersion'

interface Version {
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

const latestVersionOf = (versions: Iterable<string>): string | undefined =>
  [...versions].sort(compareVersions).at(-1)

type Reads = Pick<Tx, 'sqlModel'>

const LEDGER = 'schema_migrations'

const VERSION_TABLES = [
  'CREATE TABLE IF NOT EXISTS schema_version (id INTEGER PRIMARY KEY, version TEXT NOT NULL)',
  `INSERT OR IGNORE INTO schema_version (id, version) VALUES (1, '${FIRST_VERSION}')`,
  `CREATE TABLE IF NOT EXISTS ${LEDGER} (version TEXT PRIMARY KEY NOT NULL, description TEXT, applied_at INTEGER)`,
]

export async function createVersionTables(tx: Tx): Promise<void> {
  for (const sql of VERSION_TABLES) {
    await tx.execSql(sql).catch((error) => logDatabaseError('初始化版本表失败:', error))
  }
}

async function readVersion({ sqlModel }: Reads, failure: string): Promise<string | undefined> {
  try {
    const [row] = await sqlModel<{ version: string }>('SELECT version FROM schema_version WHERE id = 1')
    return row?.version
  } catch (error) {
    console.error(failure, error)
    return undefined
  }
}

const getRecordedSchemaVersion = async (tx: Tx): Promise<string> =>
  (await readVersion(tx, '读取 schema_version 失败:')) || FIRST_VERSION

/** The version to show; when the table can't be read, the one that the storage remembers. */
export const getMigrationVersion = async (): Promise<string> =>
  (await readVersion({ sqlModel }, '读取数据库版本失败，使用本地存储:')) ||
  String(platform.storage.get(STORAGE_KEY) || FIRST_VERSION)

export const rememberMigrationVersion = (version: string): void => platform.storage.set(STORAGE_KEY, version)

/** None when the ledger can't be read. */
export async function getAppliedVersions({ sqlModel }: Reads): Promise<Set<string> | undefined> {
  try {
    const rows = await sqlModel<{ version: string }>(`SELECT version FROM ${LEDGER}`)
    return new Set(rows.map(({ version }) => version))
  } catch (error) {
    console.error('读取迁移台账失败:', error)
    return undefined
  }
}

export async function markMigrationsApplied(tx: Tx, applied: readonly Version[]): Promise<void> {
  try {
    await tx.runMany(
      `INSERT OR REPLACE INTO ${LEDGER} (version, description, applied_at) VALUES (?, ?, ?)`,
      applied.map(({ version, description }) => [version, description, Date.now()]),
    )
  } catch (error) {
    logDatabaseError(`记录迁移 ${applied.map(({ version }) => version)} 失败:`, error)
  }
}

/** Databases older than the ledger only know their version: everything up to it has been applied. */
export async function backfillLedgerFromScalar(tx: Tx, known: readonly Version[]): Promise<void> {
  const applied = await getAppliedVersions(tx)
  if (applied?.size !== 0) return
  const recorded = await getRecordedSchemaVersion(tx)
  const past = known.filter(({ version }) => compareVersions(version, recorded) <= 0)
  await markMigrationsApplied(tx, past)
}

/** The recorded version only ever moves forward. Answers which it is. */
export async function recordLatestVersion(tx: Tx): Promise<string> {
  const recorded = await getRecordedSchemaVersion(tx)
  const latest = latestVersionOf((await getAppliedVersions(tx)) ?? []) ?? recorded
  if (compareVersions(latest, recorded) <= 0) return recorded
  await tx
    .execSql('REPLACE INTO schema_version (id, version) VALUES (1, ?)', [latest])
    .catch((error) => logDatabaseError('写入数据库版本失败:', error))
  return latest
}
