/*
 * Runs `readHouseholds` against a prepared database and checks the statuses, members and totals it
 * returns. The helpers insert households, visits and archives straight into their tables, so each
 * test controls the stored columns that the list derives its values from. Filters are tested
 * against the unfiltered list or against fixed ids. The platform and the database have to be ready
 * before a helper is called.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { defaultHouseholdFilters, readHouseholds } from './list-rows'
import { householdVisitStatuses } from './visit-status'

// The tests use household ids from 1 again and compare whole lists, so each must start without the
// rows of the one before.
beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

/**
 * One page holds all the households of a test, at most six, so `rows.length` and `total` can be
 * compared with the same number.
 */
const FIRST_PAGE = { number: 1, size: 50 }
const readList = (filters: Partial<typeof defaultHouseholdFilters> = {}) =>
  readHouseholds({ ...defaultHouseholdFilters, ...filters }, FIRST_PAGE)

/** The first ID number is that of the head. All members have the same name, so only their numbers tell them apart. */
const addHousehold = (id: number, idNumbers: string[], columns: object = {}) =>
  addModel('familyFile', {
    id,
    headResidentName: '李梅',
    headCertNum: idNumbers[0],
    familyMembers: idNumbers.map((_, position) => `李梅@${position ? '10' : '02'}`).join('，'),
    data: JSON.stringify({
      familyMemberList: idNumbers.map((certNumId) => ({ certNumId, residentName: '李梅' })),
    }),
    ...columns,
  })

/**
 * `columns` is spread last, so a test can replace the default `type` or add `reason` and
 * `is_deleted`.
 */
const addVisit = (certNumId: string, uploadStatus: string | null, columns: object = {}) =>
  addModel('followUp', { certNumId, residentName: '李梅', type: 1, uploadStatus, ...columns })

it('shows the worst visit status among a household’s members, and filters by it', async () => {
  // The lower-case "11x" must match the visits stored under "11X".
  await addHousehold(1, ['10', '11x', '12'])
  await addVisit('10', '已上传')
  await addVisit('11X', '未上传')
  // The second visit of the same member is refused, which outweighs the unsent one: the member and
  // household 1 both become "随访-上传失败".
  await addVisit('11X', '上传失败', { type: 16, reason: '居民已迁出' })
  await addModel('commonFollowUp', { certNumId: '12', uploadStatus: '上传失败', reason: '没有档案' })
  await addHousehold(2, ['20', '21'])
  await addVisit('20', '已上传')
  // A visit without a status counts as unsent, so household 2 isn't "已上传" although the visit of
  // its head is.
  await addVisit('21', null)
  await addHousehold(3, ['30', '31'])
  await addModel('commonFollowUp', { certNumId: '31', uploadStatus: '已上传' })
  // The refused visit is deleted. If it were counted, household 3 would be "随访-上传失败" instead of
  // "随访-已上传".
  await addVisit('30', '上传失败', { is_deleted: 1 })
  await addHousehold(4, ['40'])
  // An empty ID number must not be matched with the visit that has an empty number too, so
  // household 5 stays without data.
  await addHousehold(5, [''])
  await addVisit('', '未上传')
  // With unreadable `data`, the column `headCertNum` is the only source of ID numbers. The visit
  // of the head is still found, and its status "处理中" counts as unsent.
  await addHousehold(6, ['60'], { data: 'not JSON' })
  await addVisit('60', '处理中')

  const { rows } = await readList()
  const statusById = Object.fromEntries(rows.map(({ id, visitStatus }) => [id, visitStatus]))
  expect(statusById).toEqual({
    1: '随访-上传失败',
    2: '随访-未上传',
    3: '随访-已上传',
    4: '随访-无数据',
    5: '随访-无数据',
    6: '随访-未上传',
  })
  // The filter and the displayed status come from different functions. The loop checks for each
  // status that they agree on the rows and the total.
  for (const status of householdVisitStatuses) {
    const filteredList = await readList({ visitStatus: [status] })
    const expectedIds = rows.filter(({ visitStatus }) => visitStatus === status).map(({ id }) => id)
    expect(filteredList.rows.map(({ id }) => id)).toEqual(expectedIds)
    expect(filteredList.total).toBe(expectedIds.length)
  }
  expect((await readList({ visitStatus: ['随访-已上传', '随访-无数据'] })).total).toBe(3)

  const firstHousehold = rows.find(({ id }) => id === 1)!
  expect(firstHousehold.members.map(({ status }) => status)).toEqual([
    '随访-已上传',
    '随访-上传失败',
    '随访-上传失败',
  ])
  expect(firstHousehold.failures).toEqual(['李梅（慢病随访）：居民已迁出', '（一般人群随访）：没有档案'])
})

it('marks members whose archive was deleted, but not those who never had one', async () => {
  await addHousehold(1, ['10', '11X', '12'])
  // Number 10 has a deleted and an active archive, so it isn't marked. 11X has only a deleted one,
  // and 12 has none.
  await addModel('profile', { certNumId: '10', is_deleted: 1 })
  await addModel('profile', { certNumId: '10', is_deleted: 0 })
  await addModel('profile', { certNumId: '11x', is_deleted: 1 })
  const [row] = (await readList()).rows
  expect(row?.members).toMatchObject([
    { text: '李梅 - 户主', isArchiveDeleted: false },
    { text: '李梅 - 配偶', isArchiveDeleted: true },
    { text: '李梅 - 配偶', isArchiveDeleted: false },
  ])
})

it.each([
  [['已上传'], [1]],
  [['未上传'], [2, 3, 4, 6]],
  [
    ['已上传', '上传失败'],
    [1, 5],
  ],
])('filters households by the upload status %s', async (uploadStatus, ids) => {
  // The ids follow the positions: 1 is uploaded, 2 to 4 are unsent (with "未上传", an empty text and
  // null), and 5 is refused.
  for (const [position, status] of ['已上传', '未上传', '', null, '上传失败'].entries()) {
    await addHousehold(position + 1, [], { uploadStatus: status })
  }
  // A corrected living area leaves `uploadStatus` as it is and sets `serverData`. The household is unsent nevertheless.
  await addHousehold(6, [], { uploadStatus: '已上传', serverData: '{}' })
  const { rows } = await readList({ uploadStatus })
  expect(rows.map(({ id }) => id).sort()).toEqual(ids)
  // The status in each row must also be one of the selected ones, so household 6 has to be shown
  // as "未上传" despite its column.
  expect(rows.filter((row) => !uploadStatus.includes(row.uploadStatus ?? ''))).toEqual([])
})
