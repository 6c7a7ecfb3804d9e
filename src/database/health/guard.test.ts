/*
 * Sends SQL calls through the guard around a database service and checks when it fails a call,
 * when it lets a slow one finish, and how it records corruption. The real query is replaced by one
 * that resolves after a set time or throws, and fake timers let seconds or hours pass at once. The
 * clock, platform and feedback are set up anew before each test.
 */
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

/** Returns the query function of a guarded service, which runs `query`. */
function createGuardedQuery(query: () => Promise<never[]>, timeoutMs = 20_000) {
  // The guard replaces methods on the object it is given, so each test passes a fresh copy. The
  // query is looked up on that copy after the installation and is therefore the guarded one.
  const sqlite: SqliteService = { ...platform.sqlite, query }
  installSqliteGuard({ platform: { sqlite }, timeoutMs })
  return (sql: string) => sqlite.query('korvel', sql)
}

const resolveAfter = (ms: number) => () =>
  new Promise<never[]>((resolve) => {
    setTimeout(() => resolve([]), ms)
  })

it('fails a call that doesn’t return in time, and ignores its late result', async () => {
  const query = createGuardedQuery(resolveAfter(25_000))
  // The catch is attached before the clock moves, or the rejection at 20 seconds would be
  // unhandled. Advancing to 30 seconds includes the late result at 25.
  const result = query('SELECT 1').catch((error) => error)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await result).toMatchObject({
    __sqliteTimeout: true,
    sql: 'SELECT 1',
    message: 'SQLite query 超过 20000ms 未返回（已主动失败，避免页面永久卡在加载中）',
  })
  expect(getSqliteGuardStats().lastTimeout).toMatchObject({ method: 'query', ms: 20_000 })
})

it('accepts a result that arrives right after the device has slept', async () => {
  const result = createGuardedQuery(resolveAfter(20_001))('SELECT 1')
  // Moves the clock by an hour without firing timers, as if the device had slept. The result comes
  // 1 ms after the limit and must still be accepted.
  vi.setSystemTime(Date.now() + 3_600_000)
  await vi.advanceTimersByTimeAsync(20_001)
  expect(await result).toEqual([])
})

it('doesn’t time out queries while the database is compacted', async () => {
  const query = createGuardedQuery(resolveAfter(70_000))
  const work = runWithoutTimeouts(() => resolveAfter(60_000)())
  // The query ends 10 seconds after the work, which is within the limit of 20 only if the 60
  // seconds of work don't count.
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
])('never times out on %j with the timeout set to %i ms', async (sql, timeoutMs) => {
  const result = createGuardedQuery(resolveAfter(3_600_000), timeoutMs)(sql)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(await result).toEqual([])
})

it('wraps the database service only once', () => {
  const targetPlatform = { sqlite: { ...platform.sqlite } }
  expect(installSqliteGuard({ platform: targetPlatform })).toMatchObject({
    patched: ['query', 'run', 'runMany', 'open', 'close'],
  })
  const { query } = targetPlatform.sqlite
  expect(installSqliteGuard({ platform: targetPlatform })).toMatchObject({ alreadyInstalled: true })
  // A new platform object with the same service: the guard must recognise the wrapped service,
  // too, or calls would pass through two guards.
  expect(installSqliteGuard({ platform: { ...targetPlatform } })).toMatchObject({ patched: [] })
  expect(targetPlatform.sqlite.query).toBe(query)
})

it('records every corruption error and reports only the first', async () => {
  const query = createGuardedQuery(async () => {
    throw new Error(messages.shift())
  })
  const corruptionMessage = 'database disk image is malformed'
  const messages = [
    'no such table: a',
    corruptionMessage,
    'disk I/O error',
    'file is not a database',
    ...Array(3).fill(corruptionMessage),
  ]
  // Six of the seven messages count as corruption. The number is taken now, because each query
  // shifts a message off the list. Six errors leave five samples, the first error among them.
  const errorCount = messages.length - 1
  await expect(query('SELECT 0')).rejects.toThrow('no such table')
  expect(readDatabaseCorruptionMarker()).toBeUndefined()

  for (let i = 0; i < errorCount; i++) await expect(query('SELECT 1')).rejects.toThrow()
  const marker = readDatabaseCorruptionMarker()
  expect(marker).toMatchObject({ count: errorCount })
  expect(marker?.samples).toHaveLength(5)
  expect(marker?.samples[0]).toMatchObject({
    method: 'query',
    sqlHead: 'SELECT 1',
    message: corruptionMessage,
  })
  expect(feedback.questions.map(({ title }) => title)).toEqual(['数据文件异常'])
})
