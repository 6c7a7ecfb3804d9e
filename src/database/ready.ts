/** Opens the database and makes it fit for this version. */
import { createIndex, openDatabase } from './connection'
import { checkDatabaseFile } from './health/file-check'
import { backUpDatabaseStructure } from './health/kept-structure'
import { migrate } from './migrations/runner'
import { logDatabaseError } from './migrations/structure'
import { announcePreparation } from './readiness'
import { reserveRowIds } from './row-ids'

export { waitForSqliteReady } from './readiness'

async function prepare(): Promise<void> {
  await checkDatabaseFile()
  await openDatabase()
  // The doctor can work with an older structure, too, and the next start tries again.
  await migrate().catch((error) => logDatabaseError('数据库结构更新失败', error))
  await reserveRowIds()
}

/** Nobody writes the request log yet, so a failure is no one's concern. */
const ensureRequestLogIndex = () => createIndex('requestLog', 'idx_requestLog_time', ['time']).catch(() => {})

export async function prepareDatabase(): Promise<void> {
  const preparation = prepare()
  announcePreparation(preparation)
  await preparation
  await ensureRequestLogIndex()
  await backUpDatabaseStructure()
}
