/** Brings the database to the schema of this version, once at every start. */
import { platform } from '@/platform'
import { ensureColumnsFromModel } from './columns'
import { migrations } from './list'
import { runMigration } from './steps'
import {
  backfillLedgerFromScalar,
  compareVersions,
  getAppliedVersions,
  getMigrationVersion,
  getRecordedSchemaVersion,
  latestVersionOf,
  markMigrationApplied,
  setMigrationVersion,
} from './versions'

export interface MigrationResult {
  needMigration: boolean
  total: number
  success: number
  failed: number
  newVersion: string
  /** Columns that an existing table had to be given. */
  repaired: number
}

async function findPending() {
  const applied = await getAppliedVersions()
  if (applied) return migrations.filter(({ version }) => !applied.has(version))
  const current = await getMigrationVersion()
  console.warn(`迁移台账不可用，回退到版本标量比较（当前 ${current}）`)
  return migrations.filter(({ version }) => compareVersions(version, current) > 0)
}

/** Answers how many were applied: the first that fails ends the run and is tried again at the next start. */
async function apply(pending: typeof migrations): Promise<number> {
  for (const [done, migration] of pending.entries()) {
    try {
      await runMigration(migration)
    } catch (error) {
      console.error(`❌ 迁移 ${migration.version} 执行失败:`, error)
      return done
    }
    await markMigrationApplied(migration.version, migration.description)
  }
  return pending.length
}

/** The recorded version only ever moves forward. */
async function recordVersion(): Promise<string> {
  const recorded = await getRecordedSchemaVersion()
  const latest = latestVersionOf((await getAppliedVersions()) ?? []) ?? recorded
  if (compareVersions(latest, recorded) > 0) await setMigrationVersion(latest)
  return latest
}

export async function migrate(): Promise<MigrationResult> {
  const { added: repaired } = await ensureColumnsFromModel()
  await backfillLedgerFromScalar(migrations)
  const pending = await findPending()
  const success = await apply(pending)
  const newVersion = await recordVersion()
  if (repaired && (success || !pending.length))
    platform.feedback.toast({ text: '数据库已修复，请重新同步数据', icon: 'success', duration: 3_000 })
  else if (success) platform.feedback.toast({ text: '数据库结构已更新', icon: 'success', duration: 2_000 })
  return {
    needMigration: pending.length > 0,
    total: pending.length,
    success,
    failed: success < pending.length ? 1 : 0,
    newVersion,
    repaired,
  }
}
