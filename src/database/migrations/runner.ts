/** Updates the database to the schema of this version at every start. */
import { queryWithoutWaiting as sqlModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { runTransactionOutsideQueue } from '@/database/write-queue'
import { platform } from '@/platform'
import { migrations } from './list'
import { runMigration } from './steps'
import { addMissingTablesAndColumns, findIncompleteTables } from './structure'
import {
  backfillLedgerFromScalar,
  compareVersions,
  createVersionTables,
  getAppliedVersions,
  getMigrationVersion,
  markMigrationsApplied,
  recordLatestVersion,
  saveMigrationVersion,
} from './versions'

async function findPendingMigrations(tx: Tx) {
  const appliedVersions = await getAppliedVersions(tx)
  if (appliedVersions) return migrations.filter(({ version }) => !appliedVersions.has(version))
  const currentVersion = await getMigrationVersion()
  console.warn(`迁移台账不可用，回退到版本标量比较（当前 ${currentVersion}）`)
  return migrations.filter(({ version }) => compareVersions(version, currentVersion) > 0)
}

/** Returns the applied migrations. Stops at the first one that fails, and the next start tries it again. */
async function applyMigrations(tx: Tx, pendingMigrations: typeof migrations): Promise<typeof migrations> {
  for (const [index, migration] of pendingMigrations.entries()) {
    try {
      await runMigration(tx, migration)
    } catch (error) {
      console.error(`❌ 迁移 ${migration.version} 执行失败:`, error)
      return pendingMigrations.slice(0, index)
    }
  }
  return pendingMigrations
}

async function isDatabaseUpToDate(): Promise<boolean> {
  if ((await findIncompleteTables({ sqlModel })).length) return false
  const appliedVersions = await getAppliedVersions({ sqlModel })
  return migrations.every(({ version }) => appliedVersions?.has(version))
}

async function updateDatabaseStructure(tx: Tx) {
  const { added, isNew } = await addMissingTablesAndColumns(tx)
  await createVersionTables(tx)
  await backfillLedgerFromScalar(tx, migrations)
  const pendingMigrations = await findPendingMigrations(tx)
  const appliedMigrations = await applyMigrations(tx, pendingMigrations)
  await markMigrationsApplied(tx, appliedMigrations)
  const version = await recordLatestVersion(tx)
  // A new database shows no message about an update.
  const hasMigrated = !isNew && appliedMigrations.length > 0
  return { version, hasMigrated, isRepaired: added > 0 && (hasMigrated || !pendingMigrations.length) }
}

/**
 * Uses a single transaction, because each one waits for the device's disk. At most starts, the database is up to date
 * and needs none.
 */
export async function migrateDatabase(): Promise<void> {
  if (await isDatabaseUpToDate()) return
  const { version, hasMigrated, isRepaired } = await runTransactionOutsideQueue(updateDatabaseStructure)
  saveMigrationVersion(version)
  if (isRepaired)
    platform.feedback.toast({ text: '数据库已修复，请重新同步数据', icon: 'success', duration: 3_000 })
  else if (hasMigrated)
    platform.feedback.toast({ text: '数据库结构已更新', icon: 'success', duration: 2_000 })
}
