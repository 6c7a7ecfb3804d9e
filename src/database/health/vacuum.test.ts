import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { connect, sqlModel } from '../connection'
import { runQueuedSqliteWriteStatement as write } from '../write-queue'
import { BACKUP_PATH, getDbFileBytes, vacuumDatabase } from './vacuum'

let feedback: TestFeedback

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  feedback = installTestPlatform().feedback
  await connect()
  await write('CREATE TABLE t (a)')
  await write('INSERT INTO t VALUES (zeroblob(200000)), (1)')
  await write('DELETE FROM t WHERE a <> 1')
})

afterEach(() => {
  vi.restoreAllMocks()
})

it('gives the space of deleted rows back, once, and keeps a write that comes meanwhile', async () => {
  const run = vi.spyOn(platform.sqlite, 'run')
  const before = await getDbFileBytes()
  const results = [
    vacuumDatabase({ minBytes: 1 }),
    write('INSERT INTO t VALUES (2)'),
    vacuumDatabase({ minBytes: 1 }),
  ]
  expect(await Promise.all(results)).toEqual([true, 1, false])
  expect(run.mock.calls.filter(([, sql]) => sql === 'VACUUM')).toHaveLength(1)
  expect(await getDbFileBytes()).toBeLessThan(before / 10)
  expect(await sqlModel('SELECT a FROM t')).toEqual([{ a: 1 }, { a: 2 }])
  expect(await platform.sqlite.exists(BACKUP_PATH)).toBe(false)
})

it('leaves a small file alone unless it is forced', async () => {
  expect(await vacuumDatabase()).toBe(false)
  expect(await vacuumDatabase({ force: true })).toBe(true)
})

it('does nothing without a backup, and tries again the next time', async () => {
  const run = vi.spyOn(platform.sqlite, 'run')
  vi.spyOn(platform.sqlite, 'copy').mockRejectedValueOnce(new Error('database or disk is full'))
  expect(await vacuumDatabase({ minBytes: 1 })).toBe(false)
  expect(run).not.toHaveBeenCalled()
  expect(await vacuumDatabase({ minBytes: 1 })).toBe(true)
})

it('keeps the backup and says so when the file does not pass its check', async () => {
  vi.spyOn(platform.sqlite, 'query').mockImplementation(async (_name, sql) =>
    sql.includes('quick_check') ? ([{ quick_check: 'row 1 missing' }] as never) : [],
  )
  expect(await vacuumDatabase({ force: true })).toBe(false)
  expect(await platform.sqlite.exists(BACKUP_PATH)).toBe(true)
  expect(feedback.questions).toMatchObject([{ title: '数据库维护未完成', cancel: false }])
})
