import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { addModel, openDatabase, sqlModel } from './connection'
import { runInTransaction, runQueuedSqliteWriteStatement } from './write-queue'

const names = async () => (await sqlModel('SELECT name FROM visit ORDER BY id')).map(({ name }) => name)

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await runQueuedSqliteWriteStatement('CREATE TABLE visit (id INTEGER PRIMARY KEY, name TEXT NOT NULL)')
})

afterEach(() => {
  vi.useRealTimers()
})

it('undoes a failed transaction and nothing that others wrote meanwhile', async () => {
  let other: Promise<number> | undefined
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    other = addModel('visit', { name: 'B' })
    await tx.addModel('visit', [{ name: 'C' }, { name: null }])
  })
  await expect(transaction).rejects.toThrow('NOT NULL')
  await expect(other).resolves.toBe(1)
  expect(await names()).toEqual(['B'])
})

it('keeps what a body made of a list that failed', async () => {
  const result = await runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await tx.addModel('visit', [{ name: 'B' }, { name: null }]).catch(() => {})
    return tx.addModel('visit', [{ name: 'C' }, { id: 9, name: 'D' }])
  })
  expect(result).toBe(2)
  expect(await names()).toEqual(['A', 'C', 'D'])
})

it('keeps nothing of a transaction that a full disk ended, whatever its body does then', async () => {
  const [pages] = await sqlModel('PRAGMA page_count')
  await sqlModel(`PRAGMA max_page_count = ${Number(pages?.page_count) + 1}`)
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await tx.addModel('visit', { name: 'B'.repeat(100_000) }).catch(() => {})
    await tx.addModel('visit', { name: 'C' }).catch(() => {})
  })
  await expect(transaction).rejects.toThrow('no transaction')
  expect(await names()).toEqual([])
})

it('fails a body that waits for a write outside its transaction, and goes on', async () => {
  vi.useFakeTimers()
  let late: unknown
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await addModel('visit', { name: 'B' })
    await tx.addModel('visit', { name: 'C' }).catch((error) => {
      late = error
    })
  })
  const outcome = expect(transaction).rejects.toThrow('only with the operations that it is given')
  await vi.advanceTimersByTimeAsync(10_000)
  await outcome
  expect(late).toMatchObject({ message: expect.stringContaining('The transaction is over') })
  expect(await names()).toEqual(['B'])
})

it.each([
  { failures: 2, retry: true, attempts: 3, stored: ['A'] },
  { failures: 3, retry: true, attempts: 3, stored: [] },
  { failures: 1, retry: false, attempts: 1, stored: [] },
])('tries a locked transaction again: %o', async ({ failures, retry, attempts, stored }) => {
  vi.useFakeTimers()
  let tried = 0
  const transaction = runInTransaction(
    async (tx) => {
      await tx.addModel('visit', { name: 'A' })
      if (++tried <= failures) throw new Error('database is locked')
    },
    { retry },
  )
  const settled = transaction.catch(() => {})
  await vi.advanceTimersByTimeAsync(400)
  await settled
  expect(tried).toBe(attempts)
  expect(await names()).toEqual(stored)
})

it('ends a transaction whose beginning was carried out after its time had run out', async () => {
  const { run } = platform.sqlite
  platform.sqlite.run = async (name, sql, values) => {
    const changed = await run(name, sql, values)
    if (sql === 'BEGIN IMMEDIATE') throw new Error('timeout')
    return changed
  }
  await expect(runInTransaction((tx) => tx.addModel('visit', { name: 'A' }))).rejects.toThrow('timeout')
  platform.sqlite.run = run
  await runInTransaction((tx) => tx.addModel('visit', { name: 'B' }))
  expect(await names()).toEqual(['B'])
})

it('leaves nothing of a transaction that was cut off', async () => {
  const transaction = runInTransaction(async (tx) => {
    await tx.addModel('visit', { name: 'A' })
    await openDatabase()
  })
  await expect(transaction).rejects.toThrow('no transaction')
  expect(await names()).toEqual([])
})
