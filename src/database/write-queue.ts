/**
 * Runs the application's database writes one after the other. A transaction blocks the queue until it ends, so that no
 * other write becomes part of it and is rolled back with it.
 */
import { errorText } from '@/common/errors'
import { fileLogger } from '@/logging/file-logger'
import { createDatabaseOperations, execSql, type Scheduler, type SqlParameters, type Tx } from './operations'
import { waitForPreparation } from './readiness'

const MAX_RETRY = 2
const RETRY_DELAY = 200
const LOG_TAG = 'SQLITE-SAFE'
const STALL_CHECK_INTERVAL_MS = 1_000
const MAX_IDLE_CHECKS = 5
const STALL_MESSAGE =
  'The transaction stood still while other writes waited. Inside its body, write only with the operations that it is given.'

const TRANSACTION_OVER_MESSAGE =
  'The transaction is over: its body has to wait for every write, and to end when the database gives it up.'

/** Runs tasks in order. A failed task doesn't stop the next one. */
function createQueue() {
  let lastTask: Promise<unknown> = Promise.resolve()
  let waitingCount = 0
  const enqueue = <T>(task: () => T | Promise<T>): Promise<T> => {
    waitingCount++
    const result = lastTask.then(() => {
      waitingCount--
      return task()
    })
    lastTask = result.catch(() => {})
    return result
  }
  return { enqueue, waiting: () => waitingCount }
}

const writeQueue = createQueue()

/** Runs a write after all earlier ones, and after the preparation of the database. */
export const enqueueSqliteWriteTask = <T>(task: () => T | Promise<T>): Promise<T> =>
  writeQueue.enqueue(async () => {
    await waitForPreparation()
    return task()
  })

export const wrapSqliteWriteInQueue =
  <Args extends unknown[], T>(write: (...args: Args) => T | Promise<T>) =>
  (...args: Args): Promise<T> =>
    enqueueSqliteWriteTask(() => write(...args))

async function retryWhenLocked<T>(
  attempt: () => Promise<T>,
  retries: number,
  logMessage: string,
): Promise<T> {
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      const msg = errorText(error)
      if (retries-- <= 0 || !/locked|busy/i.test(msg)) throw error
      fileLogger.warn(LOG_TAG, logMessage, { msg })
      await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY))
    }
  }
}

/** Doesn't write to the journal. Returns the number of changed rows. */
export async function runQueuedSqliteWriteStatement(sql: string, values?: SqlParameters): Promise<number> {
  try {
    return await retryWhenLocked(
      () => enqueueSqliteWriteTask(() => execSql(sql, values)),
      MAX_RETRY,
      '原生写遇锁，重试中',
    )
  } catch (error) {
    fileLogger.error(LOG_TAG, '原生写 SQL 失败', { sql: sql.slice(0, 300), error: errorText(error) })
    throw error
  }
}

/**
 * Detects a transaction that waits for a queued write, which can't run before the transaction ends. The sign is that
 * writes wait while the transaction runs no step.
 *
 * Fails the transaction rather than the write, which may come from another page. Counts checks instead of time, because
 * the device may sleep in between.
 */
function watchForStalledTransaction() {
  let runningSteps = 0
  let idleChecks = 0
  let timer: ReturnType<typeof setInterval> | undefined
  const stallPromise = new Promise<never>((_, reject) => {
    timer = setInterval(() => {
      idleChecks = runningSteps || !writeQueue.waiting() ? 0 : idleChecks + 1
      if (idleChecks === MAX_IDLE_CHECKS) reject(new Error(STALL_MESSAGE))
    }, STALL_CHECK_INTERVAL_MS)
  })
  return {
    stalled: stallPromise,
    stop: () => clearInterval(timer),
    async during<T>(work: () => Promise<T>): Promise<T> {
      runningSteps++
      try {
        return await work()
      } finally {
        runningSteps--
        idleChecks = 0
      }
    },
  }
}

/** SQLite ends a transaction by itself when the disk is full. `BEGIN` succeeds only if no transaction is open. */
async function isTransactionLost(): Promise<boolean> {
  try {
    await execSql('BEGIN')
  } catch {
    return false
  }
  await execSql('ROLLBACK')
  return true
}

/** Bypasses the write queue. Only the preparation of the database may do so, because queued writes wait for it. */
export async function runTransactionOutsideQueue<T>(body: (tx: Tx) => Promise<T>): Promise<T> {
  const stallWatch = watchForStalledTransaction()
  // Steps run one after the other, so that the transaction never ends before a running step.
  const stepQueue = createQueue()
  let isTransactionOpen = true
  const runStep: Scheduler = async (work) => {
    if (!isTransactionOpen) throw new Error(TRANSACTION_OVER_MESSAGE)
    return stallWatch.during(() =>
      stepQueue.enqueue(async () => {
        try {
          return await work()
        } catch (error) {
          // Rejects further steps, which would run outside of the transaction.
          if (await isTransactionLost()) isTransactionOpen = false
          throw error
        }
      }),
    )
  }
  const endTransaction = (sql: string) => {
    isTransactionOpen = false
    return stepQueue.enqueue(() => execSql(sql))
  }
  try {
    await runStep(() => execSql('BEGIN IMMEDIATE'))
    const result = await Promise.race([body(createDatabaseOperations(runStep)), stallWatch.stalled])
    await endTransaction('COMMIT')
    return result
  } catch (error) {
    // Rolls back even if `BEGIN` has failed, because after a timeout the database may still carry it out.
    await endTransaction('ROLLBACK').catch(() => {})
    throw error
  } finally {
    stallWatch.stop()
  }
}

/**
 * Stores everything that the body writes, or nothing if it fails. If the database is locked, the body runs again, so it
 * must not depend on state that its first run has changed.
 */
export const runInTransaction = <T>(
  body: (tx: Tx) => Promise<T>,
  { retry = true }: { retry?: boolean } = {},
): Promise<T> =>
  retryWhenLocked(
    () => enqueueSqliteWriteTask(() => runTransactionOutsideQueue(body)),
    retry ? MAX_RETRY : 0,
    '事务遇锁，重试中',
  )
