/** Opens the database and updates its structure for this version. */
import { createIndex, openDatabase } from './connection'
import { checkDatabaseFile } from './health/file-check'
import { backUpDatabaseStructure } from './health/structure-backup'
import { migrateDatabase } from './migrations/runner'
import { logDatabaseError } from './migrations/structure'
import { announcePreparation } from './readiness'
import { reserveRowIds } from './row-ids'

export { waitForSqliteReady } from './readiness'

async function openAndMigrate(): Promise<void> {
  await checkDatabaseFile()
  await openDatabase()
  // If a migration fails, the application works with the older structure, and the next start tries again.
  await migrateDatabase().catch((error) => logDatabaseError('数据库结构更新失败', error))
  await reserveRowIds()
}

/** Ignores errors, because the application also works without this index. */
const ensureRequestLogIndex = () => createIndex('requestLog', 'idx_requestLog_time', ['time']).catch(() => {})

export async function prepareDatabase(): Promise<void> {
  const preparation = openAndMigrate()
  announcePreparation(preparation)
  await preparation
  await ensureRequestLogIndex()
  await backUpDatabaseStructure()
}
