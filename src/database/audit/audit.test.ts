/*
 * Checks the audit log by changing rows or recording events, moving a fake clock forward and
 * reading the tables back. Timers and `Date.now()` stand still unless a test advances them, so
 * delays and ages can be compared exactly. The tests follow an entry from its creation and
 * collection in memory through the write to its removal by age or size. The last group passes
 * plain objects to the selection of archive files and needs no stored entries.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { saveSystemConfig } from '@/database/system-config'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { addModel, findModel, initTable, openDatabase } from '../connection'
import { notDeletedCondition, softDeleteModel } from '../soft-delete'
import { runQueuedSqliteWriteStatement as executeSql } from '../write-queue'
import { planArchiveCleanup } from './archives'
import { cleanupAuditLogs } from './clean-up'
import { flushAuditLogs, recordAuditLog } from './log'
import { editModelWithAudit } from './operations'
import { initAuditLogSystem } from './start'

const DAY_MS = 86_400_000
let documents: Map<string, string>

// Fake timers come first, so that the clean-up scheduled by `initAuditLogSystem` runs only when a
// test advances the clock. The cached configuration is cleared because a test may leave its own
// user there.
beforeEach(async () => {
  vi.useFakeTimers()
  documents = installTestPlatform().documents
  invalidateBigDataCache()
  await openDatabase()
  await initTable('system_config')
  await initTable('profile')
  await initTable('systemErrorLog')
  await initAuditLogSystem()
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const countEntries = async () => (await findModel('audit_log')).length

/**
 * Entries below the batch size wait up to 300 ms in memory. Advancing by exactly that interval
 * fires the pending timer, so the query sees them.
 */
async function readEntries() {
  await vi.advanceTimersByTimeAsync(300)
  return findModel('audit_log')
}

it('only marks rows as deleted, and logs who deleted them and what they contained', async () => {
  setCachedConfig('userInfo', { id: 'U1', doctorInfo: { name: '李医生' } })
  const photo = `data:image/png;base64,${'A'.repeat(9_000)}`
  const data = '{"pwd":"5f4dcc3b"}'
  await addModel('profile', [
    { id: 1, residentName: '王芳', certNumId: 'X1', reason: photo, data },
    { id: 2 },
  ])
  const note = { action: 'delete', table: 'profile', id: 1 } as const
  expect(await softDeleteModel('profile', 'id = ?', note, [1])).toBe(1)

  expect(await findModel('profile', notDeletedCondition())).toMatchObject([{ id: 2 }])
  // This has to run before `readEntries`, which moves the clock on by 300 ms. Until then
  // `Date.now()` still equals the time of the deletion.
  expect(await findModel('profile', 'id = 1')).toMatchObject([
    { is_deleted: 1, delete_time: Date.now(), log_data: JSON.stringify(note) },
  ])
  const [entry] = await readEntries()
  expect(entry).toMatchObject({
    user_id: 'U1',
    user_name: '李医生',
    action_type: 'delete',
    table_name: 'profile',
    record_id: '1',
    record_desc: '王芳 / X1',
    detail: JSON.stringify(note),
  })
  // `is_deleted` is null here although the row is now marked, so the entry must hold the row as it
  // was before the deletion. Passwords are masked even inside a column that itself contains JSON
  // text.
  expect(JSON.parse(String(entry!.old_data))).toMatchObject({
    is_deleted: null,
    reason: '[Stripped Large Data]',
    data: '{"pwd":"***"}',
  })
})

// With no row to read, the ID can come only from the condition: from the literal in the first
// call, and from the second parameter, which belongs to the second placeholder, in the other.
it('logs a deletion that matches no row, with the row ID from its condition', async () => {
  expect(await softDeleteModel('profile', "id = '42'")).toBe(0)
  expect(await softDeleteModel('profile', 'residentName = ? AND id = ?', undefined, ['王芳', 43])).toBe(0)
  expect(await readEntries()).toMatchObject([{ record_id: '42' }, { record_id: '43', old_data: '' }])
})

// The tenth entry triggers a write at once, and the remaining two start a new timer. At 299 ms the
// table therefore holds 10 entries, and after the next advance all 12, still in the order of the
// calls. The limit of 8,000 counts characters and excludes the appended marker.
it('writes entries as soon as there are ten, or after a short delay', async () => {
  const events = Array.from({ length: 12 }, (_, i) => ({ recordId: `${i}`, newData: '长'.repeat(9_000) }))
  const results = events.map((event) =>
    recordAuditLog({ actionType: 'insert', tableName: 'profile', ...event }),
  )
  expect(await Promise.all(results)).toEqual(events.map(() => true))
  await vi.advanceTimersByTimeAsync(299)
  expect(await countEntries()).toBe(10)
  const entries = await readEntries()
  expect(entries.map((entry) => entry.record_id)).toEqual(events.map(({ recordId }) => recordId))
  expect(entries[0]!.new_data).toBe(`${'长'.repeat(8_000)}...[已截断]`)
})

it('writes the rest of a batch if one of its entries can’t be written', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The index makes the second entry with ID 1 fail, and with it the joint insert. Written singly,
  // one entry for ID 1 and the one for ID 2 remain.
  await executeSql('CREATE UNIQUE INDEX once ON audit_log (record_id)')
  for (const recordId of ['1', '1', '2'])
    await recordAuditLog({ actionType: 'insert', tableName: 'profile', recordId })
  await flushAuditLogs()
  expect(await countEntries()).toBe(2)
})

it('lists the fields that an update changed', async () => {
  await addModel('profile', { id: 1, residentName: '王芳', reason: 'a' })
  await editModelWithAudit('profile', 'id = 1', { residentName: '王芳', reason: 'b', lastTime: 5 })
  const [entry] = await readEntries()
  expect(JSON.parse(String(entry!.diff_data))).toEqual([
    { field: 'reason', before: 'a', after: 'b' },
    { field: 'lastTime', before: null, after: 5 },
  ])
})

/**
 * Inserts directly into the table, because `recordAuditLog` would stamp the entries with the
 * current time. The size estimate adds 250 to the text length, so 750 characters make each entry
 * count as 1,000 bytes.
 */
async function addOldEntries(count: number, daysAgo: number) {
  const create_time = Date.now() - daysAgo * DAY_MS
  const entry = { action_type: 'delete', table_name: 'profile', old_data: 'x'.repeat(750), create_time }
  await addModel(
    'audit_log',
    Array.from({ length: count }, () => entry),
  )
}

it('deletes old entries once a day, shortly after the start', async () => {
  // One entry more than a delete batch of 5,000, so the clean-up must go round again to remove the
  // last one. The default retention is 30 days, which puts 31 outside and 29 inside.
  await addOldEntries(5_001, 31)
  await addOldEntries(2, 29)
  const errorRows = [31, 29].map((days) => ({
    create_time: new Date(Date.now() - days * DAY_MS).toISOString(),
  }))
  await addModel('systemErrorLog', errorRows)
  await vi.advanceTimersByTimeAsync(5_000)
  expect(await countEntries()).toBe(2)
  expect(await findModel('systemErrorLog')).toMatchObject([errorRows[1]!])

  // A second start on the same day must not clean up, so this expired entry stays beside the two
  // younger ones.
  await addOldEntries(1, 31)
  await initAuditLogSystem()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(await countEntries()).toBe(3)

  // With the clock set back, the last clean-up lies in the future and doesn't count.
  vi.setSystemTime(Date.now() - 2 * DAY_MS)
  // Seen from the earlier clock, the entry left over from the previous step is only about 29 days
  // old. Just this new one has expired, so 4 entries become 3.
  await addOldEntries(1, 31)
  await initAuditLogSystem()
  await vi.advanceTimersByTimeAsync(5_000)
  expect(await countEntries()).toBe(3)
})

it.each([
  ['moves the oldest entries to an archive file', {}, false, 10, 1],
  ['keeps all entries if the archive file can’t be written', {}, true, 100, 0],
  ['deletes the oldest entries if archive files are switched off', { archiveEnabled: false }, false, 10, 0],
])(
  'limits the size of the audit log: %s',
  async (_what, options, fileFails, remainingCount, archiveCount) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    await addOldEntries(90, 2)
    await addOldEntries(10, 1)
    // 100 entries are estimated at 100,000 bytes. Trimming aims at 80% of the limit, 10,000 bytes,
    // so (100,000 − 10,000) / 1,000 = 90 rows go, exactly those that are two days old.
    await saveSystemConfig('auditLogConfig', { maxSizeBytes: 12_500, ...options })
    if (fileFails) platform.files.append = () => Promise.reject(new Error('disk full'))
    await cleanupAuditLogs()
    expect(await countEntries()).toBe(remainingCount)
    const archives = [...documents].filter(([path]) => path.startsWith('audit_archive/audit_log_'))
    expect(archives.map(([, text]) => JSON.parse(text).length)).toEqual(archiveCount ? [90] : [])
  },
)

it.each([
  ['those that are too old', { archiveRetentionDays: 3 }, [1, 2, 3]],
  ['all but the newest when all are old', { archiveRetentionDays: 0.5 }, [1]],
  ['those beyond the maximum number', { archiveMaxFiles: 2 }, [1, 2]],
  ['those beyond the maximum size, but not the newest', { archiveMaxBytes: 5 }, [1]],
  ['none without limits', {}, [1, 2, 3, 4]],
])('selects archive files of the audit log to delete: %s', (_what, limits, keptDays) => {
  // The order is mixed on purpose, since the selection has to sort by time itself. With a limit of
  // 3 days, the file that is exactly 3 days old stays, because only strictly older ones are
  // removed.
  const archives = [1, 4, 2, 3].map((days) => ({
    name: `${days}`,
    size: 10,
    time: Date.now() - days * DAY_MS,
  }))
  const { keep, remove } = planArchiveCleanup(archives, limits)
  expect(keep.map(({ name }) => Number(name)).sort()).toEqual(keptDays)
  expect(remove).toHaveLength(4 - keptDays.length)
})
