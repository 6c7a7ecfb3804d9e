/*
 * Checks what becomes of stored rows once a download is over: each test inserts rows, runs one
 * clean-up step and reads the table again. One step turns uploaded rows that the server didn't
 * return back into unsent ones. The other removes duplicates, or returns them as a conflict when
 * their contents can't simply be replaced. Ids such as 1 and 2 recur, so each test relies on
 * tables without rows from the one before.
 */
import { beforeEach, expect, it } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { prepareSyncDedupe } from './duplicates'
import { revertSyncedOrphansToNotUploaded } from './missing-rows'

const { followUp, familyFile, profile } = businessTables
const uploaded = { uploadStatus: '已上传' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

/**
 * Only grid 1 counts as downloaded, and the condition covers types 1 and 2, so rows outside either
 * must stay as they are.
 */
const revertMissing = (...returnedIds: string[]) =>
  revertSyncedOrphansToNotUploaded(
    followUp,
    { ids: new Set(returnedIds), grids: new Map([['1', 1]]) },
    'type IN (1, 2)',
  )

it('reverts uploaded rows that a complete download didn’t return', async () => {
  const uploaded = { uploadStatus: '已上传', divisionId: '1' }
  // These differ only in the last digit and lie beyond 2^53, so comparing them as numbers would
  // take them for the same record.
  const ids = ['1734567890123456788', '1734567890123456789']
  await addModel('followUp', [
    { ...uploaded, itemId: ids[0], type: 1 },
    { ...uploaded, itemId: ids[1], type: 1 },
    { ...uploaded, itemId: '5', type: 4 },
    { ...uploaded, itemId: null, type: 1 },
    // Belongs to a colleague's grid, which isn't downloaded.
    { ...uploaded, itemId: '6', type: 1, divisionId: '2' },
    // Was moved here from a colleague's grid, but not uploaded yet.
    { ...uploaded, itemId: '7', type: 1, serverData: '{"divisionId":"2"}' },
    { ...uploaded, itemId: '8', type: 1, serverData: '{"divisionId":1}' },
  ])
  // An empty answer reverts nothing, although every row is missing from it.
  expect(await revertMissing()).toBe(0)
  // The two are ids[0] and 8. In row 8 the server's grid is the number 1, which has to match the
  // text '1'.
  expect(await revertMissing(ids[1]!)).toBe(2)
  const rows = await sqlModel(
    'SELECT itemId, syncOrphanRevertedToNotUploadedAt > 0 AS isMarked FROM followUp WHERE uploadStatus = ?',
    ['未上传'],
  )
  // The short identifier is read back as a number, the long one as text.
  expect(rows).toEqual([ids[0], 8].map((itemId) => ({ itemId, isMarked: 1 })))
})

it('deletes uploaded rows that have an unsent copy', async () => {
  const itemId = '1734567890123456789'
  await addModel('profile', [
    { ...uploaded, id: 1, itemId },
    { ...uploaded, id: 2, itemId },
    { ...uploaded, id: 3, itemId: null },
    { id: 4, uploadStatus: '未上传', itemId },
    { id: 5, uploadStatus: '上传失败', itemId },
  ])
  await prepareSyncDedupe(profile)
  // The query doesn't filter out deleted rows, so 1 and 2 have left the table altogether. Row 3
  // has no identifier that could link it to a copy.
  expect(await sqlModel('SELECT id FROM profile ORDER BY id')).toEqual([{ id: 3 }, { id: 4 }, { id: 5 }])
})

it('asks the doctor about two households that share a server identifier', async () => {
  const members = ['王', '王李'].map((names) => createHouseholdData(names))
  await addModel('familyFile', [
    { ...uploaded, id: 1, itemId: '8', headCertNum: 'A', data: members[1] },
    { ...uploaded, id: 2, itemId: '8', headCertNum: 'B', data: members[0] },
  ])
  // The heads A and B differ, so the shared identifier alone makes these two a question.
  expect(await prepareSyncDedupe(familyFile)).toMatchObject([{ memberRows: [{ id: 2 }, { id: 1 }] }])
})

/**
 * Each character of `names` becomes one member, so '王李' gives two and '' gives none. `more` comes
 * last and can replace the member list. The table of cases below calls this while the file loads,
 * so it must be defined above it.
 */
const createHouseholdData = (names: string, more?: object) =>
  JSON.stringify({ familyMemberList: [...names].map((residentName) => ({ residentName })), ...more })

it.each([
  {
    what: 'the same members',
    older: createHouseholdData('王李'),
    newer: createHouseholdData('李王', { fuelType: '1' }),
    deleted: [1],
  },
  {
    what: 'different members',
    older: createHouseholdData('王李'),
    newer: createHouseholdData('王张'),
    conflict: [2, 1],
  },
  { what: 'an unreadable record', older: '{', newer: createHouseholdData('王李'), conflict: [2, 1] },
  {
    what: 'an unsent contract',
    older: createHouseholdData('王李', { contractFormList: [{ modStat: '2', signaTime: '2026-05-01' }] }),
    newer: createHouseholdData('王李'),
    olderServerData: createHouseholdData('王李'),
    conflict: [2, 1],
  },
  {
    what: 'an unsent edit',
    older: createHouseholdData('王李', { fuelType: '1' }),
    newer: createHouseholdData('王李', { fuelType: '2' }),
    olderStatus: '未上传',
    conflict: [2, 1],
  },
])(
  'deletes one of two households with the same head, or asks the doctor: $what',
  async ({ older, newer, olderStatus, olderServerData, deleted, conflict }) => {
    // The second row has no identifier and spells the final X in lower case, so the two match only
    // if the head's number is compared regardless of case.
    const headCertNum = '33010619610914002X'
    await addModel('familyFile', [
      {
        ...{ id: 1, uploadStatus: olderStatus ?? '已上传', itemId: '8', headCertNum },
        ...{ data: older, serverData: olderServerData },
      },
      { id: 2, uploadStatus: '未上传', headCertNum: headCertNum.toLowerCase(), data: newer },
    ])
    const conflicts = await prepareSyncDedupe(familyFile)
    expect(conflicts.map(({ memberRows }) => memberRows.map(({ id }) => id))).toEqual(
      conflict ? [conflict] : [],
    )
    // Where there is a question, the newer row is suggested. Without one, the fallback lets the
    // check pass.
    expect(conflicts[0]?.suggestedKeepRow.id ?? 2).toBe(2)
    const rows = await sqlModel('SELECT id FROM familyFile WHERE is_deleted = 1')
    // While a question is open, neither household is marked as deleted.
    expect(rows.map(({ id }) => id)).toEqual(deleted ?? [])
  },
)

it('keeps the doctor’s edits of a household that the server has deleted as a duplicate', async () => {
  // Row 2 has these values in both `data` and `serverData`, so its remark '3' is the doctor's only
  // edit.
  const serverValues = { fuelType: '2', remark: '2' }
  const createMembers = (...relationships: string[]) => ({
    headCertNum: 'A',
    familyMemberList: relationships.map((relationship, i) => ({ certNumId: 'AB'[i], relationship })),
  })
  await addModel('familyFile', [
    {
      ...{ ...uploaded, id: 1, itemId: '8', headCertNum: 'A' },
      data: createHouseholdData('', { fuelType: '1', remark: '1', ...createMembers('02', '02') }),
    },
    {
      ...{ id: 2, uploadStatus: '未上传', itemId: '9', headCertNum: 'A' },
      syncOrphanRevertedToNotUploadedAt: -1,
      serverData: createHouseholdData('', { ...serverValues, ...createMembers('02', '') }),
      data: createHouseholdData('', { ...serverValues, remark: '3', ...createMembers('02', '') }),
    },
  ])
  // The callback reports household 9 as gone from the server, which leaves 8 as the identifier to
  // keep.
  expect(await prepareSyncDedupe(familyFile, ({ itemId }) => itemId === '9')).toEqual([])
  const [keptRow] = await sqlModel('SELECT * FROM familyFile WHERE is_deleted IS NOT 1')
  // The mark is cleared, because the server has just returned the household.
  expect(keptRow).toMatchObject({ id: 2, itemId: '8', syncOrphanRevertedToNotUploadedAt: null })
  // The fuel type was '2' in both versions of row 2, so the server's '1' wins. The remark was
  // edited from '2' to '3', so the edit wins over the server's '1'.
  expect(JSON.parse(String(keptRow!.data))).toMatchObject({
    ...{ fuelType: '1', remark: '3' },
    // Only one head remains, although the server marks both members as heads.
    ...createMembers('02', ''),
  })
})
