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

/** The database gives these answers; one it hasn't got is a failure. */
const answer = (answers: Record<string, unknown[]>) =>
  vi.spyOn(platform.sqlite, 'query').mockImplementation(async (_name, sql) => {
    const [value] = answers[sql]?.splice(0, 1) ?? []
    if (value === undefined) throw new Error(`no answer to ${sql}`)
    return [{ [sql.match(/\w+/g)!.at(1)!]: value }] as never
  })

it('counts the main tables and says so when one cannot be counted', async () => {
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
])('gives %i bytes as %s', async (bytes, fileSize) => {
  answer({ 'PRAGMA page_count': [bytes / 4096], 'PRAGMA page_size': [4096] })
  expect(await getDatabaseHealth()).toMatchObject({ fileSize })
})

it('gives an unknown size when the database cannot be read', async () => {
  answer({})
  expect(await getDatabaseHealth()).toEqual({ fileSize: '未知', totalPages: 0, pageSize: 0, tables: [] })
})

it('leads a database with a write-ahead log back to the rollback journal', async () => {
  expect(await ensureDeleteJournalMode()).toMatchObject({ changed: false, mode: 'delete' })
  const run = vi.spyOn(platform.sqlite, 'run')
  answer({ 'PRAGMA journal_mode;': ['wal', 'delete'], 'PRAGMA journal_mode=DELETE;': ['delete'] })
  expect(await ensureDeleteJournalMode()).toEqual({
    success: true,
    changed: true,
    mode: 'delete',
    message: '已恢复为 DELETE 模式并完成 VACUUM 清理',
  })
  expect(run).toHaveBeenCalledWith('korvel', 'VACUUM;', [])
})
