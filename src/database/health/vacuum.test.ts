/*
 * Checks when the database is compacted, when that is refused, and whether the backup is left
 * behind. Each test starts with a file of about 2 MB that consists mostly of free pages.
 * `minBytes: 1` lifts the size limit but keeps the other conditions, while `force` skips them, and
 * failures are simulated by mocking single platform methods.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DATABASE_PAGE_SIZE, platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { openDatabase, sqlModel } from '../connection'
import { runQueuedSqliteWriteStatement as write } from '../write-queue'
import { getDbFileBytes, VACUUM_BACKUP_PATH, vacuumDatabase } from './vacuum'

let feedback: TestFeedback

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  feedback = installTestPlatform().feedback
  await openDatabase()
  // Must come before the first table, because SQLite doesn't apply a new page size to an existing
  // database until VACUUM. With another page size, compacting would count as worthwhile regardless
  // of the free pages.
  await write(`PRAGMA page_size = ${DATABASE_PAGE_SIZE}`)
  await write('CREATE TABLE t (a)')
  await write('INSERT INTO t VALUES (zeroblob(2000000)), (1)')
  await write('DELETE FROM t WHERE a <> 1')
})

afterEach(() => {
  vi.restoreAllMocks()
})

it('compacts the database only once if asked twice, and keeps a row that is added meanwhile', async () => {
  const run = vi.spyOn(platform.sqlite, 'run')
  const bytesBefore = await getDbFileBytes()
  // Started without waiting in between. The first call stores its attempt time before it first
  // waits, so the third is refused by the interval. The insert shares the write queue with the
  // compacting and can't fall between backup and VACUUM.
  const results = [
    vacuumDatabase({ minBytes: 1 }),
    write('INSERT INTO t VALUES (2)'),
    vacuumDatabase({ minBytes: 1 }),
  ]
  expect(await Promise.all(results)).toEqual([true, 1, false])
  expect(run.mock.calls.filter(([, sql]) => sql === 'VACUUM')).toHaveLength(1)
  expect(await getDbFileBytes()).toBeLessThan(bytesBefore / 10)
  expect(await sqlModel('SELECT a FROM t')).toEqual([{ a: 1 }, { a: 2 }])
  expect(await platform.sqlite.exists(VACUUM_BACKUP_PATH)).toBe(false)
})

// The first file stays far below the default limit of 50 MB. In the second, the new blob reuses
// 1.9 of the 2 MB freed, which leaves about 5% free, less than the required 10%.
it.each([
  { what: 'a small file', options: {} },
  {
    what: 'a file with few unused pages',
    statements: ['INSERT INTO t VALUES (zeroblob(1900000))'],
    options: { minBytes: 1 },
  },
])('compacts $what only if forced', async ({ statements = [], options }) => {
  for (const sql of statements) await write(sql)
  expect(await vacuumDatabase(options)).toBe(false)
  // The refused call has already stored an attempt, so this also shows that `force` ignores the
  // interval.
  expect(await vacuumDatabase({ force: true })).toBe(true)
})

it('compacts a database with an outdated page size, even if it has few unused pages', async () => {
  await write('PRAGMA page_size = 4096')
  // Applies the new page size and removes the free pages, so only the page size is left as a
  // reason to compact.
  await write('VACUUM')
  expect(await vacuumDatabase({ minBytes: 1 })).toBe(true)
})

const diskFullError = new Error('database or disk is full')

it.each([
  {
    when: 'the browser reports too little free space',
    // Enough for two copies of the file of about 2 MB, but not for the three that are required.
    mockFailure: () => vi.spyOn(platform.storage, 'freeBytes').mockResolvedValue(5_000_000),
  },
  {
    when: 'space runs out for the backup',
    mockFailure: () => vi.spyOn(platform.sqlite, 'copy').mockRejectedValue(diskFullError),
  },
  {
    when: 'space runs out for the new file',
    mockFailure: () => {
      const { run } = platform.sqlite
      // Fails only VACUUM itself. The file still passes its check, so the backup is deleted before
      // the error is passed on.
      vi.spyOn(platform.sqlite, 'run').mockImplementation((name, sql, values) =>
        sql === 'VACUUM' ? Promise.reject(diskFullError) : run(name, sql, values),
      )
    },
  },
])('leaves no backup when $when, and waits a week before the next attempt', async ({ mockFailure }) => {
  mockFailure()
  expect(await vacuumDatabase({ minBytes: 1 })).toBe(false)
  expect(await platform.sqlite.exists(VACUUM_BACKUP_PATH)).toBe(false)
  // Without the simulated failure, only the stored attempt time can refuse the next call.
  vi.restoreAllMocks()
  expect(await vacuumDatabase({ minBytes: 1 })).toBe(false)
  expect(await vacuumDatabase({ force: true })).toBe(true)
})

it('keeps the backup and warns the doctor if the compacted file is damaged', async () => {
  // Other queries return no rows, so the file size counts as 0 and the check of the free space
  // passes. Backup and VACUUM really run.
  vi.spyOn(platform.sqlite, 'query').mockImplementation(async (_name, sql) =>
    sql.includes('quick_check') ? ([{ quick_check: 'row 1 missing' }] as never) : [],
  )
  expect(await vacuumDatabase({ force: true })).toBe(false)
  expect(await platform.sqlite.exists(VACUUM_BACKUP_PATH)).toBe(true)
  expect(feedback.questions).toMatchObject([{ title: '数据库维护未完成', cancel: false }])
})
