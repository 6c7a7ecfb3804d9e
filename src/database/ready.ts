/** Opens the database and makes it fit for this version; whoever needs it at the start waits here. */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { connect, createIndex, initTable } from './connection'
import { checkDatabaseFile } from './file-check'
import { migrate } from './migrations/runner'
import { reserveRowIds } from './row-ids'
import { model } from './schema'

let opened: () => void
let failed: (error: unknown) => void
const ready = new Promise<void>((resolve, reject) => {
  opened = resolve
  failed = reject
})
// A failure counts for those who wait, and nobody may.
ready.catch(() => {})

/** May be called at any time; fails when the database couldn't be opened. */
export const waitForSqliteReady = (): Promise<void> => ready

/** A table that can't be created leaves its own feature without data, not the whole application. */
async function createMissingTables(): Promise<void> {
  for (const table of Object.keys(model)) {
    await initTable(table).catch((error) =>
      fileLogger.error('SQLITE-INIT', '建表失败', { table, message: errorText(error) }),
    )
  }
}

/** Only makes the request log quicker to trim, so a failure is no one's concern. */
const ensureRequestLogIndex = () => createIndex('requestLog', 'idx_requestLog_time', ['time']).catch(() => {})

export async function prepareDatabase(): Promise<void> {
  try {
    await checkDatabaseFile()
    await connect()
    await createMissingTables()
    await migrate()
    await reserveRowIds()
    await ensureRequestLogIndex()
    opened()
  } catch (error) {
    failed(error)
    throw error
  }
}
