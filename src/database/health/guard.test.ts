import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform, type SqliteService } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import {
  getSqliteGuardStats,
  installSqliteGuard,
  readDatabaseCorruptionMarker,
  runWithoutTimeouts,
} from './guard'

let feedback: TestFeedback

beforeEach(() => {
  vi.useFakeTimers()
  for (const method of ['info', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  feedback = installTestPlatform().feedback
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A guarded service whose queries do what the test says. */
function guardedQuery(query: () => Promise<never[]>, timeoutMs = 20_000) {
  const sqlite: SqliteService = { ...platform.sqlite, query }
  installSqliteGuard({ platform: { sqlite }, timeoutMs })
  return (sql: string) => sqlite.query('korvel', sql)
}

const answerAfter = (ms: number) => () =>
  new Promise<never[]>((resolve) => {
    setTimeout(() => resolve([]), ms)
  })

it('fails a call that does not answer, and drops the late answer', async () => {
  const query = guardedQuery(answerAfter(25_000))
  const result = query('SELECT 1').catch((error) => error)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await result).toMatchObject({
    __sqliteTimeout: true,
    sql: 'SELECT 1',
    message: 'SQLite query 超过 20000ms 未返回（已主动失败，避免页面永久卡在加载中）',
  })
  expect(getSqliteGuardStats().lastTimeout).toMatchObject({ method: 'query', ms: 20_000 })
})

it('takes an answer that comes right after the device has slept', async () => {
  const result = guardedQuery(answerAfter(20_001))('SELECT 1')
  vi.setSystemTime(Date.now() + 3_600_000)
  await vi.advanceTimersByTimeAsync(20_001)
  expect(await result).toEqual([])
})

it('lets a page wait while the database is compacted', async () => {
  const query = guardedQuery(answerAfter(70_000))
  const work = runWithoutTimeouts(() => answerAfter(60_000)())
  const result = query('SELECT 1')
  await vi.advanceTimersByTimeAsync(70_000)
  await work
  expect(await result).toEqual([])
})

it.each([
  [' vacuum', 20_000],
  ['PRAGMA quick_check;', 20_000],
  ["CREATE INDEX IF NOT EXISTS 'a' ON 'b' (c)", 20_000],
  ['SELECT 1', 0],
])('lets %j run with a limit of %i ms', async (sql, timeoutMs) => {
  const result = guardedQuery(answerAfter(3_600_000), timeoutMs)(sql)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(await result).toEqual([])
})

it('wraps once', () => {
  const target = { sqlite: { ...platform.sqlite } }
  expect(installSqliteGuard({ platform: target })).toMatchObject({
    patched: ['query', 'run', 'runMany', 'open', 'close'],
  })
  const { query } = target.sqlite
  expect(installSqliteGuard({ platform: target })).toMatchObject({ alreadyInstalled: true })
  expect(installSqliteGuard({ platform: { ...target } })).toMatchObject({ patched: [] })
  expect(target.sqlite.query).toBe(query)
})

it('records every sign of a damaged file and announces the first', async () => {
  const query = guardedQuery(async () => {
    throw new Error(messages.shift())
  })
  const damaged = 'database disk image is malformed'
  const messages = [
    'no such table: a',
    damaged,
    'disk I/O error',
    'file is not a database',
    ...Array(3).fill(damaged),
  ]
  const signs = messages.length - 1
  await expect(query('SELECT 0')).rejects.toThrow('no such table')
  expect(readDatabaseCorruptionMarker()).toBeUndefined()

  for (let i = 0; i < signs; i++) await expect(query('SELECT 1')).rejects.toThrow()
  const marker = readDatabaseCorruptionMarker()
  expect(marker).toMatchObject({ count: signs })
  expect(marker?.samples).toHaveLength(5)
  expect(marker?.samples[0]).toMatchObject({ method: 'query', sqlHead: 'SELECT 1', message: damaged })
  expect(feedback.questions.map(({ title }) => title)).toEqual(['数据文件异常'])
})
