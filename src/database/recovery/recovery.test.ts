/*
 * Loses data on purpose and checks what a recovery from the journal brings back, for table rows as
 * well as for lists in key-value storage. Typically, a test saves through the journaled functions,
 * causes a loss with raw SQL or by removing a storage key, and then compares the restored data
 * with the former. Raw statements bypass the journal, so their changes look like damage and not
 * like work of the doctor. The table of cases instead writes stored rows and journal entries
 * separately, to combine states that normal saving would hardly produce.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { IN_LIST_SQL } from '../batches'
import { type BusinessTableName, businessTables } from '../business-tables'
import {
  addModel,
  closeDatabase,
  delModel,
  editModel,
  editRow,
  findModel,
  initTable,
  openDatabase,
} from '../connection'
import { getDataVersion } from '../data-version'
import { readExams, saveExam, updateExams } from '../exams'
import { journal } from '../journal'
import { softDeleteModel } from '../soft-delete'
import {
  deleteSpecialArchive,
  readSpecialArchives,
  upsertSpecialArchiveStorageEntry,
} from '../special-archives'
import { restoreDeletedRowsWithProgress } from '../upkeep/restore'
import { runQueuedSqliteWriteStatement } from '../write-queue'
import { findMissingSnapshotRecords, restoreFromLogs } from './index'

const DATABASE_PATH = '_doc/korvel.db'
const DAY_MS = 86_400_000
/**
 * Months count from 0, so this is 1 May 2026, 8:00 local time. Adding 60,000 ms stays within that
 * day, while adding `DAY_MS` leads to the next one, which decides whether two visits count as the
 * same.
 */
const visitTime = new Date(2026, 4, 1, 8).getTime()
/**
 * The X at the end gives this ID number an upper and a lower case form, which one of the cases
 * below relies on.
 */
const zhang = { certNumId: '11010519491231002X', residentName: '张三' }
const li = { certNumId: '440524188001010014', residentName: '李四' }
const visit = { ...zhang, type: 1, followupDate: visitTime, data: '{"systolicPress":"150"}' }

beforeEach(async () => {
  installTestPlatform()
  await openDatabase({ name: 'korvel', path: DATABASE_PATH })
  // `readLostRow` gives up on a table that doesn't exist, so the tables have to be there before
  // anything is recovered.
  for (const table of Object.keys(businessTables)) await initTable(table)
})
// Pending lines would be written to the journal of the next test.
afterEach(fileLogger.flushAllAndWait)

it('recovers exactly the records that the database has lost', async () => {
  await addModel('profile', { id: 1, ...zhang, data: '{}' })
  await addModel('followUp', { id: 2, ...visit })
  // The copy holds only profile 1 and visit 2. Whatever is saved from here on is missing once the
  // copy is opened.
  await platform.sqlite.copy(DATABASE_PATH, 'earlier copy')

  const laterVisit = {
    id: 3,
    ...visit,
    followupDate: visitTime + DAY_MS,
    uploadStatus: '未上传',
    is_deleted: 0,
  }
  await addModel('followUp', laterVisit)
  // Journals a second version of visit 3 with only the changed columns. The restored row has to
  // combine both versions, or the comparison with `visitsBefore` fails.
  await editModel('followUp', 'id = ?', { itemId: '1734567890123456789', uploadStatus: '已上传' }, [3])
  await addModel('profile', { id: 4, ...li, data: '{}', is_deleted: 0 })
  // Only the next write fails. Visit 8 is in the journal nevertheless, although the database has
  // never contained it.
  vi.spyOn(platform.sqlite, 'run').mockRejectedValueOnce(new Error('disk I/O error'))
  const failedVisit = { id: 8, ...visit, type: 2, data: '{"systolicPress":"510"}' }
  await expect(addModel('followUp', failedVisit)).rejects.toThrow('disk')
  // Saves the failed visit again under another ID, with the same resident, type and day but a
  // corrected value. After the recovery, 9 must exist and 8 must not.
  await addModel('followUp', { ...failedVisit, id: 9, data: '{"systolicPress":"150"}', is_deleted: 0 })
  // Read before the other table is filled, as the expected state of the two tables that lose rows.
  const visitsBefore = await findModel('followUp')
  const archivesBefore = await findModel('profile')
  for (const id of [5, 6]) await addModel('commonFollowUp', { id, ...li, followupDate: id, data: '{}' })
  // The array is nested because the list condition takes a single bound value that holds both IDs.
  await editModel('commonFollowUp', `id ${IN_LIST_SQL}`, { is_deleted: 1 }, [[5, 6]])

  await closeDatabase()
  await platform.sqlite.open('korvel', 'earlier copy')
  // Cuts the form of visit 2 to `{"systoli`, which still starts like JSON but can't be parsed. The
  // row therefore exists, but has to be reported and repaired like a lost one.
  await runQueuedSqliteWriteStatement('UPDATE followUp SET data = substr(data, 1, 9) WHERE id = 2')
  const missingRecords = await findMissingSnapshotRecords()
  // Visit 8 is listed too, because at this point visit 9, by which it would be recognised, is
  // missing as well. Profile 1 is intact and rows 5 and 6 were deleted, so they don't appear.
  expect(missingRecords.map(({ table, recordId }) => table + recordId)).toEqual([
    'followUp2',
    'followUp3',
    'followUp8',
    'followUp9',
    'profile4',
  ])
  const versionBefore = getDataVersion()
  // The eight are profiles 1 and 4, visits 2, 3, 8 and 9, and the deleted rows 5 and 6. Recovered
  // are 2, 3, 9 and 4. Skipped are 1, 5, 6 and also 8, since 9 has taken its place.
  expect(await restoreFromLogs()).toMatchObject({ total: 8, recovered: 4, skipped: 4, failed: 0 })
  // The version rises once for the whole run, not once per recovered record.
  expect(getDataVersion()).toBe(versionBefore + 1)
  expect(await findModel('followUp')).toEqual(visitsBefore)
  expect(await findModel('profile')).toEqual(archivesBefore)
  expect(await findModel('commonFollowUp')).toEqual([])

  expect(await findMissingSnapshotRecords()).toEqual([])
  // A second run must change nothing. The total stays at 8 because it counts journaled records,
  // not losses.
  expect(await restoreFromLogs()).toMatchObject({ total: 8, recovered: 0, skipped: 8 })
})

interface RecoveryCase {
  what: string
  table?: BusinessTableName
  /** Versions of one record in the journal. */
  journaled: object[]
  /** The entry of an earlier recovery in the journal. */
  recovered?: object
  /**
   * Rows that the database contains before the recovery, unknown to the journal.
   */
  stored?: object[]
  result: object
  /**
   * Compared in the order of their IDs. Columns may be left out here, but the number of rows has
   * to match.
   */
  rows: object[]
}

const insertedOutcome = { status: 'inserted' }
const unchangedOutcome = { status: 'noop', reason: '已存在且无缺失字段' }

// Several cases differ in one detail that changes the result. A deleted row with the same ID
// counts as the record, while one with another ID is ignored. A row with the same ID but another
// ID number still counts if the name agrees, or if the journal has that number in an older
// version. If both differ, as with 李四 in row 1, the visit of 张三 is inserted without its ID, and
// the database assigns a free one.
it.each<RecoveryCase>([
  {
    what: 'inserts a visit although the resident has visits of another day or type',
    journaled: [{ id: 1, ...visit }],
    stored: [
      { id: 2, ...visit, followupDate: visitTime + DAY_MS },
      { id: 3, ...visit, type: 2 },
    ],
    result: insertedOutcome,
    rows: [{ id: 1, ...visit }, { id: 2 }, { id: 3 }],
  },
  {
    what: 'skips a visit that the doctor has recorded anew',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 2, ...visit, followupDate: visitTime + 60_000 }],
    result: unchangedOutcome,
    rows: [{ id: 2 }],
  },
  {
    what: 'inserts a visit that replaced a deleted one',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 2, ...visit, is_deleted: 1 }],
    result: insertedOutcome,
    rows: [{ id: 1, is_deleted: 0 }, { id: 2 }],
  },
  {
    what: 'leaves a deleted row deleted',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 1, ...visit, is_deleted: 1 }],
    result: unchangedOutcome,
    rows: [{ id: 1, is_deleted: 1 }],
  },
  {
    what: 'fills an empty column and keeps the other values',
    journaled: [{ id: 1, ...visit, residentName: '张山', nextFlupDate: 5 }],
    stored: [{ id: 1, ...visit, nextFlupDate: '' }],
    result: { status: 'patched', reason: '补全 1 个字段' },
    rows: [{ id: 1, residentName: '张三', nextFlupDate: 5 }],
  },
  {
    what: 'replaces a form that was damaged before its upload',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 1, ...visit, uploadStatus: '未上传', data: '{"systolicPress":"15\0\0' }],
    result: { status: 'patched' },
    rows: [{ id: 1, ...visit }],
  },
  {
    what: 'leaves a damaged form unchanged if the server has it',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 1, ...visit, uploadStatus: '已上传', data: '{"systolicPress":"15' }],
    result: unchangedOutcome,
    rows: [{ id: 1, data: '{"systolicPress":"15' }],
  },
  {
    what: 'doesn’t restore an outdated server version after an upload',
    journaled: [{ id: 1, ...visit, serverData: '{"systolicPress":"120"}' }],
    stored: [{ id: 1, ...visit, uploadStatus: '已上传' }],
    result: unchangedOutcome,
    rows: [{ id: 1, serverData: null }],
  },
  {
    what: 'doesn’t fill in the reason of a failed upload after a successful one',
    journaled: [{ id: 1, uploadStatus: '上传失败', reason: '居民已迁出' }],
    stored: [{ id: 1, ...visit, uploadStatus: '已上传', reason: '' }],
    result: unchangedOutcome,
    rows: [{ reason: '' }],
  },
  {
    what: 'recognises a visit whose ID number the server returned in lower case',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 2, ...visit, certNumId: zhang.certNumId.toLowerCase() }],
    result: unchangedOutcome,
    rows: [{ id: 2 }],
  },
  {
    what: 'inserts a record whose row ID belongs to another resident in a rebuilt database',
    journaled: [{ id: 1, ...visit }],
    stored: [{ id: 1, ...visit, ...li }],
    result: insertedOutcome,
    rows: [
      { id: 1, ...li },
      { id: expect.any(Number), ...zhang },
    ],
  },
  {
    what: 'recognises a record by its former ID number',
    journaled: [
      { id: 1, ...visit },
      { id: 1, ...visit, ...li },
    ],
    stored: [{ id: 1, ...visit }],
    result: unchangedOutcome,
    rows: [{ id: 1, ...zhang }],
  },
  {
    what: 'recognises a record whose ID number was being corrected when the application ended',
    journaled: [{ id: 1, ...visit, certNumId: li.certNumId }],
    stored: [{ id: 1, ...visit }],
    result: unchangedOutcome,
    rows: [{ id: 1, ...zhang }],
  },
  {
    what: 'recognises a constitution record whose `id` the server has replaced',
    table: 'chineseMedicine',
    journaled: [{ id: '1', ...zhang, assesTime: '2026-05-01' }],
    stored: [{ appId: 1, id: 'S1', ...zhang, assesTime: '2026-05-01' }],
    result: unchangedOutcome,
    rows: [{ id: 'S1' }],
  },
  {
    what: 'inserts nothing if the journal only has what an upload changed',
    journaled: [{ id: 1, itemId: 9, uploadStatus: '已上传', data: '{}' }],
    result: { status: 'failed', reason: '日志中只有部分内容，缺少姓名、类型或日期' },
    rows: [],
  },
  {
    what: 'inserts a form without its pictures',
    journaled: [{ id: 1, ...visit, data: JSON.stringify({ photo: 'data:image/png;base64,AA', rate: '70' }) }],
    result: { status: 'incomplete', reason: expect.stringContaining('照片和签名') },
    rows: [{ data: '{"photo":"","rate":"70"}', reason: expect.stringContaining('照片和签名') }],
  },
  {
    what: 'creates a new form if the former one was too long for the journal',
    journaled: [
      { id: 1, ...visit, itemId: '1734567890123456789', data: JSON.stringify({ memo: '长'.repeat(20_000) }) },
    ],
    result: { status: 'incomplete' },
    rows: [{ ...visit, compeleteRate: '0', data: expect.stringContaining('"followupDate":"2026-05-01"') }],
  },
  {
    what: 'prefers the doctor’s version to one that an earlier recovery has written',
    journaled: [{ id: 1, ...visit }],
    recovered: { id: 1, residentName: '?', itemId: 9 },
    result: insertedOutcome,
    rows: [{ id: 1, ...visit, itemId: 9 }],
  },
])(
  'recovers records from the journal: $what',
  async ({ table = 'followUp', journaled, recovered, stored = [], result, rows }) => {
    for (const row of stored) {
      // Arrays in a template string are joined with commas, which yields the list of columns and
      // one placeholder for each. Using `addModel` here would journal the stored rows too and
      // distort the results.
      await runQueuedSqliteWriteStatement(
        `INSERT INTO ${table} (${Object.keys(row)}) VALUES (${Object.keys(row).map(() => '?')})`,
        Object.values(row),
      )
    }
    // The versions share one ID, so they have to be merged into a single record with a single
    // result.
    for (const version of journaled) journal.appendOp(table, 'update', version)
    // Written out before the mode changes, so that no version of the doctor is still pending when
    // the entry of the earlier recovery is added.
    journal.drainPending()
    if (recovered) {
      journal.setRestoreMode(true)
      journal.appendOp(table, 'add', recovered)
      journal.drainPending()
      journal.setRestoreMode(false)
    }
    const { results } = await restoreFromLogs()
    // An array has to match in length, so this also proves that the versions were not recovered
    // one by one.
    expect(results).toMatchObject([result])
    expect(await findModel(table, 'true ORDER BY id')).toMatchObject(rows)
  },
)

it('restores a first visit that hasn’t been made yet as a due visit', async () => {
  // The form has a visit date although the visit is still due. The restored row must have
  // `followupDate` empty and keep `nextFlupDate`.
  const data = JSON.stringify({ firstFollowUp: true, followupDate: '2026-05-01' })
  const untouchedVisit = {
    ...visit,
    nextFlupDate: visitTime,
    compeleteRate: '10',
    uploadStatus: '未上传',
    data,
  }
  await addModel('followUp', { id: 1, ...untouchedVisit })
  await runQueuedSqliteWriteStatement('DELETE FROM followUp')
  const dueVisit = { id: 1, followupDate: null, nextFlupDate: visitTime }
  expect(await restoreFromLogs()).toMatchObject({ recovered: 1 })
  expect(await findModel('followUp')).toMatchObject([dueVisit])
  // The empty `followupDate` must not count as a gap to be filled. Otherwise a second run would
  // turn the due visit into one that was made.
  expect(await restoreFromLogs()).toMatchObject({ recovered: 0 })
  expect(await findModel('followUp')).toMatchObject([dueVisit])
})

const newName = { residentName: '张山' }

// Conditions that don't name a row ID must also reach the journal under the ID of the row they
// changed. Otherwise the recovery would bring back the old name 张三, or a row that was removed.
it.each<[what: string, write: () => Promise<unknown>, names: string[]]>([
  ['changed by row ID', () => editRow('followUp', 1, newName), ['张山']],
  ['changed by a condition on its row ID', () => editModel('followUp', 'id = 1', newName), ['张山']],
  ['changed by row ID and type', () => editModel('followUp', 'id = ? AND type = 1', newName, [1]), ['张山']],
  ['changed by type', () => editModel('followUp', 'type = 1', newName), ['张山']],
  ['changed with all other rows', () => editModel('followUp', newName), ['张山']],
  ['removed by type', () => delModel('followUp', 'type = 1'), []],
  [
    'deleted and restored',
    async () => {
      await softDeleteModel('followUp', 'type = 1')
      // The journal has to learn of this step too. If the deletion were its last word, the visit
      // would be skipped.
      await restoreDeletedRowsWithProgress()
    },
    ['张三'],
  ],
])('restores the last state of a record that was %s', async (_, write, names) => {
  await addModel('followUp', { id: 1, ...visit })
  await write()
  // Removes the row without a journal entry, in contrast to `delModel`, after which nothing may
  // come back.
  await runQueuedSqliteWriteStatement('DELETE FROM followUp')
  await restoreFromLogs()
  expect((await findModel('followUp')).map(({ residentName }) => residentName)).toEqual(names)
})

it('recovers special archives that a damaged storage has lost, but no deleted ones', async () => {
  const key = 'gxyMindList'
  const archive = { ...zhang, documentDate: '2026-05-01', uploadStatus: '2' }
  // Both versions have the same ID number and thus form one record. The later one, with the date,
  // has to win.
  upsertSpecialArchiveStorageEntry(key, { ...archive, documentDate: '' })
  upsertSpecialArchiveStorageEntry(key, archive)
  upsertSpecialArchiveStorageEntry(key, li)
  deleteSpecialArchive(key, li.certNumId)
  // While the storage is intact, neither the saved archive nor the deleted one may be reported.
  expect(await findMissingSnapshotRecords()).toEqual([])
  platform.storage.remove(key)
  expect(await findMissingSnapshotRecords()).toMatchObject([{ table: key, recordId: zhang.certNumId }])
  // The skipped record is the archive of 李四, whose deletion is in the journal.
  expect(await restoreFromLogs()).toMatchObject({ recovered: 1, skipped: 1 })
  expect(readSpecialArchives(key)).toEqual([archive])
})

it('recovers urine tests and ECG records that a damaged storage has lost, in their order', async () => {
  const key = 'pushDatasEcgs'
  const saveEcg = (barcodeNum: string, pictPath: string) =>
    saveExam(key, { ...zhang, barcodeNum, pictPath }, '2026-05-01')
  saveEcg('S1', 'ecg/1.txt')
  // S2 holds its picture in the entry itself, whereas S1 only names a file. The journal keeps the
  // path but not the picture, so S2 alone comes back incomplete.
  saveEcg('S2', 'data:image/png;base64,AAAA')
  saveEcg('S3', '')
  saveEcg('S4', '')
  // S3 gets a second version that must be restored, while returning `undefined` removes S4 from
  // the list.
  updateExams(key, (entry) => (entry.barcodeNum === 'S3' ? { ...entry, statusName: '已上传' } : entry))
  updateExams(key, (entry) => (entry.barcodeNum === 'S4' ? undefined : entry))
  const [firstExam, secondExam, thirdExam] = readExams(key)
  platform.storage.remove(key)
  expect(await findMissingSnapshotRecords()).toHaveLength(3)
  // The incomplete S2 is also counted among the three recovered ones. S4 is the skipped one.
  expect(await restoreFromLogs()).toMatchObject({ recovered: 3, incomplete: 1, skipped: 1 })
  const reason = expect.stringContaining('照片')
  // Compares the whole list, so entries restored in another order would fail.
  expect(readExams(key)).toEqual([
    firstExam,
    { ...secondExam, reason, newElectrocardiogramList: { ...zhang, barcodeNum: 'S2', pictPath: '' } },
    thirdExam,
  ])
})

it('reports a failed query instead of treating the record as lost', async () => {
  await addModel('followUp', { id: 1, ...visit })
  // Lets all queries fail, not just the next one, because both functions below have to meet the
  // error.
  vi.spyOn(platform.sqlite, 'query').mockRejectedValue(new Error('disk I/O error'))
  expect(await findMissingSnapshotRecords()).toEqual([])
  expect(await restoreFromLogs()).toMatchObject({
    recovered: 0,
    failed: 1,
    results: [{ reason: 'disk I/O error' }],
  })
  // The real query is needed again to read the table. A single row shows that the failure didn't
  // lead to a second copy of the visit.
  vi.restoreAllMocks()
  expect(await findModel('followUp')).toHaveLength(1)
})
