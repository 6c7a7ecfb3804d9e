/**
 * The application's only write lock: writes run one after the other, and a transaction is one of them. What other
 * work writes meanwhile waits, so it never becomes part of a transaction that may be rolled back.
 */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { createDatabaseOperations, execSql, type Scheduler, type SqlParameters, type Tx } from './operations'
import { waitForPreparation } from './readiness'

const MAX_RETRY = 2
const RETRY_DELAY = 200
const TAG = 'SQLITE-SAFE'
const STALL_CHECK_MS = 1_000
const STALL_CHECKS = 5
const STALLED =
  'The transaction stood still while other writes waited. Inside its body, write only with the operations that it is given.'

const OVER =
  'The transaction is over: its body has to wait for every write, and to end when the database gives it up.'

/** Runs tasks in the order in which they came; a failed one doesn't stop the next. */
function createQueue() {
  let tail: Promise<unknown> = Promise.resolve()
  let waiting = 0
  const enqueue = <T>(task: () => T | Promise<T>): Promise<T> => {
    waiting++
    const result = tail.then(() => {
      waiting--
      return task()
    })
    tail = result.catch(() => {})
    return result
  }
  return { enqueue, waiting: () => waiting }
}

const writes = createQueue()

/** What is saved while the database is still being opened waits, too. */
export const enqueueSqliteWriteTask = <T>(task: () => T | Promise<T>): Promise<T> =>
  writes.enqueue(async () => {
    await waitForPreparation()
    return task()
  })

export const wrapSqliteWriteInQueue =
  <Args extends unknown[], T>(write: (...args: Args) => T | Promise<T>) =>
  (...args: Args): Promise<T> =>
    enqueueSqliteWriteTask(() => write(...args))

async function retryWhenLocked<T>(attempt: () => Promise<T>, retries: number, notice: string): Promise<T> {
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      const msg = errorText(error)
      if (retries-- <= 0 || !/locked|busy/i.test(msg)) throw error
      fileLogger.warn(TAG, notice, { msg })
      await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY))
    }
  }
}

/** A write that isn't journaled; answers the number of changed rows. */
export async function runQueuedSqliteWriteStatement(sql: string, values?: SqlParameters): Promise<number> {
  try {
    return await retryWhenLocked(
      () => enqueueSqliteWriteTask(() => execSql(sql, values)),
      MAX_RETRY,
      '原生写遇锁，重试中',
    )
  } catch (error) {
    fileLogger.error(TAG, '原生写 SQL 失败', { sql: sql.slice(0, 300), error: errorText(error) })
    throw error
  }
}

/**
 * A body that awaits a queued write waits for itself, because that write's turn comes after the transaction. Nobody
 * can tell whose a queued write is, so the sign is a body that asks nothing of the database while writes wait. The
 * transaction is the one to fail: the waiting write may be another page's record. Checks are counted instead of
 * time, so that a device that slept in between ends nothing.
 */
function watchForStall() {
  let running = 0
  let idleChecks = 0
  let timer: ReturnType<typeof setInterval> | undefined
  const stalled = new Promise<never>((_, reject) => {
    timer = setInterval(() => {
      idleChecks = running || !writes.waiting() ? 0 : idleChecks + 1
      if (idleChecks === STALL_CHECKS) reject(new Error(STALLED))
    }, STALL_CHECK_MS)
  })
  return {
    stalled,
    stop: () => clearInterval(timer),
    async during<T>(work: () => Promise<T>): Promise<T> {
      running++
      try {
        return await work()
      } finally {
        running--
        idleChecks = 0
      }
    },
  }
}

/** A full disk makes SQLite end a transaction by itself. Inside one it refuses to begin another. */
async function isTransactionLost(): Promise<boolean> {
  try {
    await execSql('BEGIN')
  } catch {
    return false
  }
  await execSql('ROLLBACK')
  return true
}

/** Only the preparation of the database calls it past the queue: everybody else waits for that. */
export async function runTransactionPastQueue<T>(body: (tx: Tx) => Promise<T>): Promise<T> {
  const watch = watchForStall()
  // Steps run one after the other, so that the end of the transaction never overtakes one that is under way.
  const steps = createQueue()
  let isOpen = true
  const step: Scheduler = async (work) => {
    if (!isOpen) throw new Error(OVER)
    return watch.during(() =>
      steps.enqueue(async () => {
        try {
          return await work()
        } catch (error) {
          // A body that goes on would write past the transaction.
          if (await isTransactionLost()) isOpen = false
          throw error
        }
      }),
    )
  }
  const end = (sql: string) => {
    isOpen = false
    return steps.enqueue(() => execSql(sql))
  }
  try {
    await step(() => execSql('BEGIN IMMEDIATE'))
    const result = await Promise.race([body(createDatabaseOperations(step)), watch.stalled])
    await end('COMMIT')
    return result
  } catch (error) {
    // Even when the beginning failed: one that ran out of time may still be carried out.
    await end('ROLLBACK').catch(() => {})
    throw error
  } finally {
    watch.stop()
  }
}

/**
 * Keeps all that the body writes or, when it fails, nothing. A locked database makes it run again from its
 * beginning, so it has to start from the same data each time.
 */
export const runInTransaction = <T>(
  body: (tx: Tx) => Promise<T>,
  { retry = true }: { retry?: boolean } = {},
): Promise<T> =>
  retryWhenLocked(
    () => enqueueSqliteWriteTask(() => runTransactionPastQueue(body)),
    retry ? MAX_RETRY : 0,
    '事务遇锁，重试中',
  )
