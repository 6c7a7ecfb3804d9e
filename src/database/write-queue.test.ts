/*
 * Checks that a transaction is stored completely or not at all, and that writes from outside wait
 * for its end without becoming part of it. Each test starts with an empty `visit` table, provokes
 * a failure inside or around a transaction, and then reads the names that were really stored.
 * Failures come from the NOT NULL column, a page limit, thrown errors or a replaced `run`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { addModel, openDatabase, sqlModel } from './connection'
import { runInTransaction, runQueuedSqliteWriteStatement } from './write-queue'

const readNames = async () => (await sqlModel('SELECT name FROM visit ORDER BY id')).map(({ name }) => name)

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await runQueuedSqliteWriteStatement('CREATE TABLE visit (id INTEGER PRIMARY KEY, name TEXT NOT NULL)')
})

// Runs after failed tests too, so that a fake clock can't stall the next one.
afterEach(() => {
  vi.useRealTimers()
})

it('rolls back a failed transaction, but no write from outside it', async () => {
  let otherWrite: Promise<number> | undefined
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    // This write isn't awaited, because it can only run once the transaction is over.
    otherWrite = addModel('visit', { name: 'B' })
    await tx.addModel('visit', [{ name: 'C' }, { name: null }])
  })
  await expect(transaction).rejects.toThrow('NOT NULL')
  await expect(otherWrite).resolves.toBe(1)
  expect(await readNames()).toEqual(['B'])
})

// The failed insert takes its valid row B with it, but not A. The result 2 is the count of the
// last insert, whose rows have different columns.
it('keeps the other writes of a transaction that catches the error of a failed insert', async () => {
  const result = await runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await tx.addModel('visit', [{ name: 'B' }, { name: null }]).catch(() => {})
    return tx.addModel('visit', [{ name: 'C' }, { id: 9, name: 'D' }])
  })
  expect(result).toBe(2)
  expect(await readNames()).toEqual(['A', 'C', 'D'])
})

it('stores nothing of a transaction that a full disk has ended, even if its function continues', async () => {
  const [pages] = await sqlModel('PRAGMA page_count')
  // Leaves room for one more page: enough for A, but not for the 100,000 characters of B.
  await sqlModel(`PRAGMA max_page_count = ${Number(pages?.page_count) + 1}`)
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await tx.addModel('visit', { name: 'B'.repeat(100_000) }).catch(() => {})
    // SQLite has already rolled back by now. Run on its own, this insert would be stored at once.
    await tx.addModel('visit', { name: 'C' }).catch(() => {})
  })
  await expect(transaction).rejects.toThrow('no transaction')
  expect(await readNames()).toEqual([])
})

it('ends a transaction that waits for a write queued behind it, and then runs that write', async () => {
  vi.useFakeTimers()
  let lateError: unknown
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    // Neither side can go on here: the write waits for the transaction, and the transaction for
    // the write. Only a time limit ends this. B then runs, and the function continues with
    // operations that are refused.
    await addModel('visit', { name: 'B' })
    await tx.addModel('visit', { name: 'C' }).catch((error) => {
      lateError = error
    })
  })
  // The expectation is attached before the clock advances, so that the rejection is never
  // unhandled.
  const rejection = expect(transaction).rejects.toThrow('only with the operations that it is given')
  await vi.advanceTimersByTimeAsync(10_000)
  await rejection
  expect(lateError).toMatchObject({ message: expect.stringContaining('The transaction is over') })
  expect(await readNames()).toEqual(['B'])
})

// With `retry`, there are at most three attempts, so two failures are survived and three aren't.
// Each attempt inserts A before it fails, so a single stored A shows that the failed attempts were
// rolled back.
it.each([
  { failures: 2, retry: true, attempts: 3, stored: ['A'] },
  { failures: 3, retry: true, attempts: 3, stored: [] },
  { failures: 1, retry: false, attempts: 1, stored: [] },
])('retries a locked transaction: %o', async ({ failures, retry, attempts, stored }) => {
  vi.useFakeTimers()
  let attemptCount = 0
  const transaction = runInTransaction(
    async (tx) => {
      await tx.addModel('visit', { name: 'A' })
      if (++attemptCount <= failures) throw new Error('database is locked')
    },
    { retry },
  )
  // Handles the rejection early, because some cases end with one and the clock has to advance
  // first.
  const settledTransaction = transaction.catch(() => {})
  await vi.advanceTimersByTimeAsync(400)
  await settledTransaction
  expect(attemptCount).toBe(attempts)
  expect(await readNames()).toEqual(stored)
})

it('rolls back a transaction that began although its start timed out', async () => {
  const { run } = platform.sqlite
  platform.sqlite.run = async (name, sql, values) => {
    const changedCount = await run(name, sql, values)
    // The statement has taken effect before the error is thrown. Without a rollback, the
    // transaction would stay open and the next one couldn't begin.
    if (sql === 'BEGIN IMMEDIATE') throw new Error('timeout')
    return changedCount
  }
  await expect(runInTransaction((tx) => tx.addModel('visit', { name: 'A' }))).rejects.toThrow('timeout')
  platform.sqlite.run = run
  await runInTransaction((tx) => tx.addModel('visit', { name: 'B' }))
  expect(await readNames()).toEqual(['B'])
})

// Reopening discards the open transaction with A in it, so there is nothing left to commit at the
// end.
it('stores nothing of a transaction if the database is reopened before its end', async () => {
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await openDatabase()
  })
  await expect(transaction).rejects.toThrow('no transaction')
  expect(await readNames()).toEqual([])
})
