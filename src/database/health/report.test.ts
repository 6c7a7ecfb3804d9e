/*
 * Checks the figures of the health report and the switch of the journal mode. Each test starts
 * with a new test platform and a prepared database. Where real data would be impractical, such as
 * a file of 1 GB, the answers to single statements are mocked by their exact SQL text.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { prepareDatabase } from '../ready'
import { ensureDeleteJournalMode } from './journal-mode'
import { getDatabaseHealth } from './report'

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

/** Mocks the results of statements. A statement without a result fails. */
const mockResults = (answers: Record<string, unknown[]>) =>
  vi.spyOn(platform.sqlite, 'query').mockImplementation(async (_name, sql) => {
    // Takes the answers to a statement in order, one per call, so the same statement can return
    // something else the second time.
    const [value] = answers[sql]?.splice(0, 1) ?? []
    if (value === undefined) throw new Error(`no answer to ${sql}`)
    return [{ [sql.match(/\w+/g)!.at(1)!]: value }] as never
  })

it('counts the rows of the main tables, and returns -1 for a table that can’t be read', async () => {
  const { sqlite } = platform
  await sqlite.run('korvel', 'DROP TABLE chineseMedicine')
  await sqlite.run('korvel', "INSERT INTO profile (residentName) VALUES ('王芳')")
  const { tables } = await getDatabaseHealth()
  expect(tables.map(({ label, count }) => `${label} ${count}`).slice(0, 4)).toEqual([
    '体检记录 0',
    '个人档案 1',
    '随访 0',
    '中医 -1',
  ])
})

it.each([
  [1_073_741_824, '1.0 GB'],
  [1_048_576_000, '1.0 GB'],
  [500 * 1_048_576, '500.0 MB'],
])('formats %i bytes as %s', async (bytes, fileSize) => {
  // The row counts have no answer here, so they become -1 without affecting the size.
  mockResults({ 'PRAGMA page_count': [bytes / 4096], 'PRAGMA page_size': [4096] })
  expect(await getDatabaseHealth()).toMatchObject({ fileSize })
})

it('returns an unknown size if the database can’t be read', async () => {
  mockResults({})
  expect(await getDatabaseHealth()).toEqual({ fileSize: '未知', totalPages: 0, pageSize: 0, tables: [] })
})

it('switches a database from write-ahead log to rollback journal', async () => {
  expect(await ensureDeleteJournalMode()).toMatchObject({ changed: false, mode: 'delete' })
  const run = vi.spyOn(platform.sqlite, 'run')
  // The first answer is the mode before the switch, the second confirms it afterwards. VACUUM goes
  // through `run`, which is only observed.
  mockResults({ 'PRAGMA journal_mode;': ['wal', 'delete'], 'PRAGMA journal_mode=DELETE;': ['delete'] })
  expect(await ensureDeleteJournalMode()).toEqual({
    success: true,
    changed: true,
    mode: 'delete',
    message: '已恢复为 DELETE 模式并完成 VACUUM 清理',
  })
  expect(run).toHaveBeenCalledWith('korvel', 'VACUUM;', [])
})
