/*
 * Checks which soft-deleted rows the purge removes for good, on a real `profile` table that is
 * created anew for each test. Rows get a `delete_time` relative to the present, and the returned
 * count or the remaining ids show what was removed. Two tests move the clock, because a wrong
 * clock must not make a recent deletion look expired.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { generateLocalRowId } from '@/common/row-ids'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { businessTables } from '../business-tables'
import { addModel, findModel, initTable, openDatabase } from '../connection'
import { softDeleteModel } from '../soft-delete'
import { purgeExpiredSoftDeletedRows } from './purge'

/**
 * A negative number gives a time in the future.
 */
const daysAgo = (days: number) => Date.now() - days * 86_400_000

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('profile')
})

// Rows 2 and 4 hold about ten digits, which is below 1e12, so the purge multiplies them by 1000
// before it compares them. Row 5 has no deletion time and row 6 isn't deleted, so both stay.
it('deletes rows that were marked as deleted more than 90 days ago, in milliseconds or seconds', async () => {
  await addModel('profile', [
    { id: 1, is_deleted: 1, delete_time: daysAgo(91) },
    { id: 2, is_deleted: 1, delete_time: Math.round(daysAgo(91) / 1000) },
    { id: 3, is_deleted: 1, delete_time: daysAgo(89) },
    { id: 4, is_deleted: 1, delete_time: Math.round(daysAgo(89) / 1000) },
    { id: 5, is_deleted: 1, delete_time: '' },
    { id: 6, is_deleted: 0, delete_time: daysAgo(91) },
  ])
  expect(await purgeExpiredSoftDeletedRows(businessTables.profile)).toBe(2)
  expect((await findModel('profile')).map(({ id }) => id)).toEqual([3, 4, 5, 6])
})

it('keeps rows that were deleted while the clock was years behind', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  await addModel('profile', { id: generateLocalRowId() })
  const now = Date.now()
  // A stored `delete_time` of 0 would count as expired once the clock is right again.
  vi.setSystemTime(0)
  await softDeleteModel('profile', 'true')
  vi.setSystemTime(now)
  expect(await purgeExpiredSoftDeletedRows(businessTables.profile)).toBe(0)
  vi.useRealTimers()
})

it('keeps recently deleted rows while the clock is months ahead', async () => {
  await addModel('profile', { is_deleted: 1, delete_time: daysAgo(1) })
  // The host's time is stored before the clock moves. By the device's clock, the cutoff would be
  // 10 days from now, and the row deleted yesterday would be lost.
  platform.storage.set('hostSettings', { time: Date.now() })
  vi.useFakeTimers({ toFake: ['Date'], now: daysAgo(-100) })
  expect(await purgeExpiredSoftDeletedRows(businessTables.profile)).toBe(0)
  vi.useRealTimers()
})

it('deletes expired rows in batches, and stops if a batch fails', async () => {
  const expiredRows = Array.from({ length: 12_000 }, () => ({ is_deleted: 1, delete_time: daysAgo(91) }))
  await addModel('profile', expiredRows)
  const { run } = platform.sqlite
  // The first batch runs, the second one fails, and later calls use the real `run` again. The rows
  // are inserted before this, so that they don't use up these two results.
  const runStatement = vi
    .fn(run)
    .mockImplementationOnce(run)
    .mockRejectedValueOnce(new Error('disk I/O error'))
  platform.sqlite.run = runStatement
  expect(await purgeExpiredSoftDeletedRows(businessTables.profile)).toBe(5_000)
  expect(runStatement).toHaveBeenCalledTimes(2)
  // The 7,000 rows left go in batches of 5,000 and 2,000.
  expect(await purgeExpiredSoftDeletedRows(businessTables.profile)).toBe(7_000)
})
