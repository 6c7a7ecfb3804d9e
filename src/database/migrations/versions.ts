/** Stores the version of the database and the migrations that were applied. */
import { queryWithoutWaiting as sqlModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { platform } from '@/platform'
import { logDatabaseError } from './structure'

/**
 * Seeds the version row and also serves as the fallback when no version can be read, so both cases
 * count as the same starting point.
 */
const FIRST_SCHEMA_VERSION = '1.0.0'
const MIGRATION_VERSION_KEY = 'dbMigrationVersion'

interface MigrationInfo {
  version: string
  description: string
}

/**
 * A part that isn't a number becomes 0, so '1.2.x' gives [1, 2, 0] and the comparison never meets
 * NaN.
 */
const getVersionParts = (version: string) => version.split('.').map((part) => Number(part) || 0)

/** Returns -1, 0 or 1. Compares the parts as numbers, so 1.0.10 is greater than 1.0.9. A missing part counts as 0. */
export function compareVersions(a: string, b: string): number {
  const partsOfA = getVersionParts(a)
  const partsOfB = getVersionParts(b)
  for (let i = 0; i < Math.max(partsOfA.length, partsOfB.length); i++) {
    // For '1.2' and '1.2.1', the differences are 0, 0 and -1, so the result is -1.
    const difference = (partsOfA[i] ?? 0) - (partsOfB[i] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}

/**
 * Sorting as text would put 1.0.9 after 1.0.10. An empty list gives undefined, which lets the
 * caller keep its recorded version.
 */
const latestVersionOf = (versions: Iterable<string>): string | undefined =>
  [...versions].sort(compareVersions).at(-1)

type DatabaseReader = Pick<Tx, 'sqlModel'>

const APPLIED_MIGRATIONS_TABLE = 'schema_migrations'

/**
 * The order matters, because the insert needs the table before it. OR IGNORE keeps the version
 * that an existing row already holds.
 */
const VERSION_TABLES_SQL = [
  'CREATE TABLE IF NOT EXISTS schema_version (id INTEGER PRIMARY KEY, version TEXT NOT NULL)',
  `INSERT OR IGNORE INTO schema_version (id, version) VALUES (1, '${FIRST_SCHEMA_VERSION}')`,
  `CREATE TABLE IF NOT EXISTS ${APPLIED_MIGRATIONS_TABLE} (version TEXT PRIMARY KEY NOT NULL, description TEXT, applied_at INTEGER)`,
]

export async function createVersionTables(tx: Tx): Promise<void> {
  for (const sql of VERSION_TABLES_SQL) {
    // Catches errors per statement, so the remaining ones still run after a failure.
    await tx.execSql(sql).catch((error) => logDatabaseError('初始化版本表失败:', error))
  }
}

/**
 * A missing row and a failed read both give undefined, so callers need just one fallback.
 */
async function readSchemaVersion(
  { sqlModel }: DatabaseReader,
  failureMessage: string,
): Promise<string | undefined> {
  try {
    const [row] = await sqlModel<{ version: string }>('SELECT version FROM schema_version WHERE id = 1')
    return row?.version
  } catch (error) {
    console.error(failureMessage, error)
    return undefined
  }
}

const getRecordedSchemaVersion = async (tx: Tx): Promise<string> =>
  (await readSchemaVersion(tx, '读取 schema_version 失败:')) || FIRST_SCHEMA_VERSION

/** Returns the version of the database. If the table can't be read, the version comes from the storage. */
export const getMigrationVersion = async (): Promise<string> =>
  (await readSchemaVersion({ sqlModel }, '读取数据库版本失败，使用本地存储:')) ||
  String(platform.storage.get(MIGRATION_VERSION_KEY) || FIRST_SCHEMA_VERSION)

export const saveMigrationVersion = (version: string): void =>
  platform.storage.set(MIGRATION_VERSION_KEY, version)

/** Returns undefined if the table can't be read. */
export async function getAppliedVersions({ sqlModel }: DatabaseReader): Promise<Set<string> | undefined> {
  try {
    const rows = await sqlModel<{ version: string }>(`SELECT version FROM ${APPLIED_MIGRATIONS_TABLE}`)
    return new Set(rows.map(({ version }) => version))
  } catch (error) {
    console.error('读取迁移台账失败:', error)
    return undefined
  }
}

export async function markMigrationsApplied(
  tx: Tx,
  appliedMigrations: readonly MigrationInfo[],
): Promise<void> {
  try {
    // REPLACE lets a version be marked again without violating the primary key. If one row fails,
    // none of the list is stored, and these migrations stay pending for the next start.
    await tx.runMany(
      `INSERT OR REPLACE INTO ${APPLIED_MIGRATIONS_TABLE} (version, description, applied_at) VALUES (?, ?, ?)`,
      appliedMigrations.map(({ version, description }) => [version, description, Date.now()]),
    )
  } catch (error) {
    logDatabaseError(`记录迁移 ${appliedMigrations.map(({ version }) => version)} 失败:`, error)
  }
}

/** Older databases only store their version, so all migrations up to it are marked as applied. */
export async function backfillLedgerFromScalar(tx: Tx, migrations: readonly MigrationInfo[]): Promise<void> {
  const appliedVersions = await getAppliedVersions(tx)
  // Also returns if the ledger is unreadable, because undefined isn't 0. Only a readable, empty
  // ledger is filled.
  if (appliedVersions?.size !== 0) return
  const recordedVersion = await getRecordedSchemaVersion(tx)
  // With 1.0.5 recorded, 1.0.3 and 1.0.5 are marked, while 1.0.10 stays pending.
  const earlierMigrations = migrations.filter(({ version }) => compareVersions(version, recordedVersion) <= 0)
  await markMigrationsApplied(tx, earlierMigrations)
}

/** Records the latest applied version, but never lowers the recorded one. Returns the recorded version. */
export async function recordLatestVersion(tx: Tx): Promise<string> {
  const recordedVersion = await getRecordedSchemaVersion(tx)
  // Reads the ledger, so newly applied migrations must be marked before this call. An unreadable
  // ledger leaves the recorded version unchanged.
  const latestVersion = latestVersionOf((await getAppliedVersions(tx)) ?? []) ?? recordedVersion
  if (compareVersions(latestVersion, recordedVersion) <= 0) return recordedVersion
  await tx
    .execSql('REPLACE INTO schema_version (id, version) VALUES (1, ?)', [latestVersion])
    .catch((error) => logDatabaseError('写入数据库版本失败:', error))
  return latestVersion
}
