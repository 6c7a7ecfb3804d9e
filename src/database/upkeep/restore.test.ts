/*
 * Checks which deleted rows may come back, which of those would stand beside another local record
 * of the same resident and day, and how the restoration proceeds. The table of cases puts one
 * deleted and one undeleted row into the same table and compares both counts. The last test runs a
 * whole restoration on a fake clock, so that the pauses between batches can be measured exactly.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { type BusinessTableName, businessTables } from '../business-tables'
import { addModel, findModel, initTable, openDatabase } from '../connection'
import {
  countRestorableDeletedRowsByTable,
  countRestoreIdentityConflictsByTable,
  restoreDeletedRowsWithProgress,
} from './restore'

const visitTime = 1_700_000_000_000
const certNumId = '11010519491231002X'

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  // Counting visits each restorable table and turns an SQL error into 0, so a table that wasn't
  // created could pass for one without restorable rows.
  for (const table of Object.keys(businessTables)) await initTable(table)
})

/**
 * Gives undefined for a table that isn't counted at all, so an expected 0 also proves that the
 * table is covered.
 */
const countRestorableIn = async (table: BusinessTableName) =>
  (await countRestorableDeletedRowsByTable()).find(({ tableKey }) => tableKey === table)?.count

/**
 * Conflicts are counted only for tables with both a `duplicateKey` and a `linkKey`. For others, no
 * entry means 0.
 */
const countConflictsIn = async (table: BusinessTableName) =>
  (await countRestoreIdentityConflictsByTable()).find(({ tableKey }) => tableKey === table)?.conflictCount ??
  0

const visit = { certNumId, type: 1, followupDate: visitTime }
const contract = { certNumId, signaTime: -1, contractDocId: 'D1' }

// Each case lists the deleted row, the undeleted row, and the expected numbers of restorable rows
// and conflicts. Conflicts are counted among restorable rows, so 0 restorable rows means 0
// conflicts. The identifiers ending in 789 and 788 would be equal as JavaScript numbers, so they
// have to be compared as text. A leading space or a small "x" doesn't make another resident, and a
// day of -1 equals a missing one.
it.each<[string, BusinessTableName, object, object, number, number]>([
  [
    'a record with the same identifier',
    'profile',
    { itemId: '1734567890123456789' },
    { itemId: '1734567890123456789' },
    0,
    0,
  ],
  [
    'a record with another identifier',
    'profile',
    { itemId: '1734567890123456789' },
    { itemId: '1734567890123456788' },
    1,
    0,
  ],
  ['a local archive of the resident', 'profile', { certNumId }, { certNumId: ' 11010519491231002x' }, 1, 1],
  ['an uploaded archive of the resident', 'profile', { certNumId }, { certNumId, itemId: 5 }, 0, 0],
  ['a local visit of that day', 'followUp', visit, visit, 1, 1],
  ['an uploaded visit of that day', 'followUp', visit, { ...visit, itemId: 5 }, 0, 0],
  ['an uploaded visit of another type', 'followUp', visit, { ...visit, type: 2, itemId: 5 }, 1, 0],
  [
    'a visit of another type with the same identifier',
    'followUp',
    { itemId: 5, type: 1 },
    { itemId: 5, type: 2 },
    1,
    0,
  ],
  [
    'a visit without a day',
    'commonFollowUp',
    { certNumId, followupDate: -1 },
    { certNumId, itemId: 'a' },
    0,
    0,
  ],
  [
    'a household with the same head',
    'familyFile',
    { headCertNum: certNumId },
    { headCertNum: certNumId.toLowerCase() },
    0,
    0,
  ],
  ['a household without a head', 'familyFile', { headCertNum: ' ' }, {}, 0, 0],
  ['the same contract', 'personSign', contract, { ...contract, signaTime: null }, 0, 0],
  ['another contract', 'personSign', contract, { ...contract, contractDocId: 'D2' }, 1, 0],
])(
  'tells whether a deleted row can be restored beside %s, and whether the two would conflict',
  async (_what, table, deletedRow, undeletedRow, restorable, conflicts) => {
    await addModel(table as string, [
      { id: 1, ...deletedRow, is_deleted: 1 },
      { id: 2, ...undeletedRow, is_deleted: 0 },
    ])
    expect(await countRestorableIn(table)).toBe(restorable)
    expect(await countConflictsIn(table)).toBe(conflicts)
  },
)

it('restores deleted rows in small batches, and reports the progress', async () => {
  vi.useFakeTimers()
  // `log_data` is set to show that a restoration leaves it alone, while it clears `delete_time`.
  const deletionColumns = { is_deleted: 1, delete_time: visitTime, log_data: '{}' }
  const ids = [1, 2, 3, 4, 5, 6, 7]
  // The seven archives belong to one resident but don't block each other, because none has an
  // `itemId`.
  await addModel(
    'profile',
    ids.map((id) => ({ id, certNumId, ...deletionColumns })),
  )
  await addModel('familyFile', { id: 1, headCertNum: certNumId, ...deletionColumns })
  const progress: string[] = []
  const startedAt = Date.now()
  const restoration = restoreDeletedRowsWithProgress(({ label, tableRestored, percent }) => {
    progress.push(`${Date.now() - startedAt}ms ${label} ${tableRestored} ${percent}%`)
  })
  // The third batch of `profile` starts after two pauses of 280 ms, so 1,000 ms is enough for the
  // whole run.
  await vi.advanceTimersByTimeAsync(1_000)
  vi.useRealTimers()

  expect(await restoration).toMatchObject({ grandTotal: 8, grandRestored: 8 })
  // Of 8 rows, 1, 4, 7 and 8 are restored after the batches: 12.5% is rounded to 13 and 87.5% to
  // 88. The first batch of a table starts without a pause, so two entries are at 0 ms.
  expect(progress).toEqual([
    '0ms 家庭档案 1 13%',
    '0ms 个人档案 3 50%',
    '280ms 个人档案 6 88%',
    '560ms 个人档案 7 100%',
  ])
  expect(
    await findModel('profile', "is_deleted = 0 AND delete_time IS NULL AND log_data = '{}'"),
  ).toHaveLength(7)
})
