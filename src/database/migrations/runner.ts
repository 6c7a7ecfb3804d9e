/** Brings the database to the schema of this version, once at every start. */
import { queryWithoutWaiting as sqlModel } from '@/database/connection'
import type { Tx } from '@/database/operations'
import { runTransactionPastQueue } from '@/database/write-queue'
import { platform } from '@/platform'
import { migrations } from './list'
import { runMigration } from './steps'
import { completeTables, findIncompleteTables } from './structure'
import {
  backfillLedgerFromScalar,
  compareVersions,
  createVersionTables,
  getAppliedVersions,
  getMigrationVersion,
  markMigrationsApplied,
  recordLatestVersion,
  rememberMigrationVersion,
} from './versions'

async function findPending(tx: Tx) {
  const applied = await getAppliedVersions(tx)
  if (applied) return migrations.filter(({ version }) => !applied.has(version))
  const current = await getMigrationVersion()
  console.warn(`迁移台账不可用，回退到版本标量比较（当前 ${current}）`)
  return migrations.filter(({ version }) => compareVersions(version, current) > 0)
}

/** Answers those that were applied: the first that fails ends the run and is tried again at the next start. */
async function apply(tx: Tx, pending: typeof migrations): Promise<typeof migrations> {
  for (const [done, migration] of pending.entries()) {
    try {
      await runMigration(tx, migration)
    } catch (error) {
      console.error(`❌ 迁移 ${migration.version} 执行失败:`, error)
      return pending.slice(0, done)
    }
  }
  return pending
}

async function isUpToDate(): Promise<boolean> {
  if ((await findIncompleteTables({ sqlModel })).length) return false
  const applied = await getAppliedVersions({ sqlModel })
  return migrations.every(({ version }) => applied?.has(version))
}

async function bringUpToDate(tx: Tx) {
  const { added, isNew } = await completeTables(tx)
  await createVersionTables(tx)
  await backfillLedgerFromScalar(tx, migrations)
  const pending = await findPending(tx)
  const applied = await apply(tx, pending)
  await markMigrationsApplied(tx, applied)
  const version = await recordLatestVersion(tx)
  // Whoever starts for the first time has nothing that could have been updated.
  const hasMoved = !isNew && applied.length > 0
  return { version, hasMoved, isRepaired: added > 0 && (hasMoved || !pending.length) }
}

/** Everything in one transaction, because each one waits for the device's disk. Most starts need none. */
export async function migrate(): Promise<void> {
  if (await isUpToDate()) return
  const { version, hasMoved, isRepaired } = await runTransactionPastQueue(bringUpToDate)
  rememberMigrationVersion(version)
  if (isRepaired)
    platform.feedback.toast({ text: '数据库已修复，请重新同步数据', icon: 'success', duration: 3_000 })
  else if (hasMoved) platform.feedback.toast({ text: '数据库结构已更新', icon: 'success', duration: 2_000 })
}
