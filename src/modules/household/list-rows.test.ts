import { beforeEach, expect, it } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { defaultHouseholdFilters, readHouseholds } from './list-rows'
import { householdStatuses } from './visit-status'

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

const FIRST_PAGE = { number: 1, size: 50 }
const list = (asked: Partial<typeof defaultHouseholdFilters> = {}) =>
  readHouseholds({ ...defaultHouseholdFilters, ...asked }, FIRST_PAGE)

/** The first member is the head. Everybody is called the same, so that names tell nobody apart. */
const household = (id: number, numbers: string[], more: object = {}) =>
  addModel('familyFile', {
    id,
    headResidentName: '李梅',
    headCertNum: numbers[0],
    familyMembers: numbers.map((_, position) => `李梅@${position ? '10' : '02'}`).join('，'),
    data: JSON.stringify({
      familyMemberList: numbers.map((certNumId) => ({ certNumId, residentName: '李梅' })),
    }),
    ...more,
  })

const visit = (certNumId: string, uploadStatus: string | null, more: object = {}) =>
  addModel('followUp', { certNumId, residentName: '李梅', type: 1, uploadStatus, ...more })

it('gives a household the worst status of its people, in its row as in the filter', async () => {
  await household(1, ['10', '11x', '12'])
  await visit('10', '已上传')
  await visit('11X', '未上传')
  await visit('11X', '上传失败', { type: 16, reason: '居民已迁出' })
  await addModel('commonFollowUp', { certNumId: '12', uploadStatus: '上传失败', reason: '没有档案' })
  await household(2, ['20', '21'])
  await visit('20', '已上传')
  await visit('21', null)
  await household(3, ['30', '31'])
  await addModel('commonFollowUp', { certNumId: '31', uploadStatus: '已上传' })
  await visit('30', '上传失败', { is_deleted: 1 })
  await household(4, ['40'])
  await household(5, [''])
  await visit('', '未上传')
  await household(6, ['60'], { data: 'not JSON' })
  await visit('60', '处理中')

  const { rows } = await list()
  const statusOf = Object.fromEntries(rows.map(({ id, visitStatus }) => [id, visitStatus]))
  expect(statusOf).toEqual({
    1: '随访-上传失败',
    2: '随访-未上传',
    3: '随访-已上传',
    4: '随访-无数据',
    5: '随访-无数据',
    6: '随访-未上传',
  })
  for (const status of householdStatuses) {
    const found = await list({ visitStatus: [status] })
    const expected = rows.filter(({ visitStatus }) => visitStatus === status).map(({ id }) => id)
    expect(found.rows.map(({ id }) => id)).toEqual(expected)
    expect(found.total).toBe(expected.length)
  }
  expect((await list({ visitStatus: ['随访-已上传', '随访-无数据'] })).total).toBe(3)

  const first = rows.find(({ id }) => id === 1)!
  expect(first.members.map(({ status }) => status)).toEqual(['随访-已上传', '随访-上传失败', '随访-上传失败'])
  expect(first.failures).toEqual(['李梅（慢病随访）：居民已迁出', '（一般人群随访）：没有档案'])
})

it('says whose archive was deleted, not who never had one', async () => {
  await household(1, ['10', '11X', '12'])
  await addModel('profile', { certNumId: '10', is_deleted: 1 })
  await addModel('profile', { certNumId: '10', is_deleted: 0 })
  await addModel('profile', { certNumId: '11x', is_deleted: 1 })
  const [row] = (await list()).rows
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
])('finds households by the upload of their own archive: %s', async (uploadStatus, ids) => {
  for (const [position, status] of ['已上传', '未上传', '', null, '上传失败'].entries()) {
    await household(position + 1, [], { uploadStatus: status })
  }
  // Its living area was corrected, which takes nothing from the status.
  await household(6, [], { uploadStatus: '已上传', serverData: '{}' })
  const { rows } = await list({ uploadStatus })
  expect(rows.map(({ id }) => id).sort()).toEqual(ids)
  expect(rows.filter((row) => !uploadStatus.includes(row.uploadStatus ?? ''))).toEqual([])
})
