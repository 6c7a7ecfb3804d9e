/** Opens the database and makes it fit for this version; whoever needs it at the start waits here. */
import { connect, createIndex } from './connection'
import { checkDatabaseFile } from './file-check'
import { migrate } from './migrations/runner'
import { reportFailure } from './migrations/structure'
import { reserveRowIds } from './row-ids'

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

/** Only makes the request log quicker to trim, so a failure is no one's concern. */
const ensureRequestLogIndex = () => createIndex('requestLog', 'idx_requestLog_time', ['time']).catch(() => {})

export async function prepareDatabase(): Promise<void> {
  try {
    await checkDatabaseFile()
    await connect()
    // The doctor can work with an older structure, too, and the next start tries again.
    await migrate().catch((error) => reportFailure('数据库结构更新失败', error))
    await reserveRowIds()
    opened()
    await ensureRequestLogIndex()
  } catch (error) {
    failed(error)
    throw error
  }
}
