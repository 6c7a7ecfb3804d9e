import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, editRow, findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { useSampleServer } from '../../../sample/testing'
import { installTestDevice } from '../../upload/testing'
import { buildProfileDuplicateRowMark, collectActiveProfileDuplicateGroups } from './duplicate-archives'
import { useDuplicateArchives } from './use-duplicate-archives'

const [first, second] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  device = await installTestDevice(sample)
  return () => vi.restoreAllMocks()
})

const store = (id: number, certNumId: string, columns: object = {}) =>
  addModel('profile', {
    id,
    certNumId,
    lastTime: id,
    uploadStatus: '未上传',
    data: JSON.stringify({ certNumId, residentName: '王秀英', bldType: String(id) }),
    ...columns,
  })

const leftIds = async () =>
  (await findModel<{ id: number }>('profile', notDeletedCondition())).map(({ id }) => id).sort()

it('finds the archives of one resident, the largest group and the latest change first', async () => {
  await store(1, second.toLowerCase(), { itemId: '7', lastTime: 1 })
  await store(2, ` ${second} `, { lastTime: 9 })
  await store(3, first, { lastTime: 5 })
  await store(4, first, { lastTime: 9 })
  await store(5, first, { lastTime: 9 })
  await store(6, '330106195203080099')
  await store(7, '')
  await store(8, '')
  await store(9, second, { is_deleted: 1 })
  const groups = await collectActiveProfileDuplicateGroups()
  expect(groups.map(({ rows, ...group }) => ({ ...group, ids: rows.map(({ id }) => id) }))).toEqual([
    { normalizedCertNumId: first, keeperId: 5, ids: [5, 4, 3] },
    { normalizedCertNumId: second, keeperId: 1, ids: [2, 1] },
  ])
})

const row = {
  ...{ id: 1, normalizedCertNumId: first, residentName: '', itemId: null, lastTime: 1, compeleteRate: '' },
  ...{ uploadStatus: '', reason: '', data: '' },
}
const refused = { state: 'not-uploadable', reasonText: '' } as const

it.each([
  [true, { itemId: 0 }, undefined, '保留 · 已上传后台', '未上传'],
  [true, {}, { state: 'uploadable', reasonText: '' } as const, '保留 · 已上传后台', '已上传（本次测试）'],
  [true, {}, refused, '保留 · 建议上传', '未上传'],
  [false, { itemId: '5', uploadStatus: '已上传' }, refused, '建议清理', '已上传'],
  [false, {}, refused, '不能上传', '未上传'],
  [false, { uploadStatus: '上传失败', reason: '居民已迁出' }, undefined, '不能上传', '上传失败'],
  [false, {}, undefined, '建议清理', '未上传'],
])('says what becomes of an archive: kept %s, %o', (isKeeper, columns, test, markTag, displayStatusText) => {
  const mark = buildProfileDuplicateRowMark({ ...row, ...columns }, isKeeper, test)
  expect(mark).toMatchObject({ markTag, displayStatusText })
})

const sent = () => device.requests.filter(({ url }) => url.includes('uploadBaseInfo')).length

it('keeps the one that the server takes, and sends none after it', async () => {
  for (const id of [1, 2, 3]) await store(id, first)
  await sample.disturb({
    path: 'uploadBaseInfo',
    answer: 'refuse',
    certNumId: first,
    msg: '姓名不符',
    times: 1,
  })
  device.feedback.answers.push(true, true)
  const { groups, tests, scan, offerCleanup } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  expect(sent()).toBe(2)
  expect(groups.value[0]).toMatchObject({ keeperId: 2 })
  expect([3, 2, 1].map((id) => tests.get(id))).toEqual([
    { state: 'not-uploadable', reasonText: '姓名不符' },
    { state: 'uploadable', reasonText: '' },
    { state: 'not-uploadable', reasonText: '同证号的保留份已上传成功，这一份不再上传' },
  ])
  await offerCleanup()
  expect(await leftIds()).toEqual([2])
})

it('says nothing of the archives when the server can’t be reached', async () => {
  for (const id of [1, 2]) await store(id, first)
  await sample.disturb({ path: 'uploadBaseInfo', answer: 'drop' })
  device.feedback.answers.push(true)
  const { tests, isTesting, scan } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  expect([sent(), tests.size, isTesting.value]).toEqual([1, 0, false])
  expect(device.feedback.toasts).toEqual(['网络请求失败，请检查网络连接后重试'])
})

it.each([
  ['an archive that was edited', 1],
  ['the one that was to stay', 2],
])('deletes nothing after a change of %s', async (_what, changed) => {
  await store(1, first)
  await store(2, first, { itemId: '5' })
  device.feedback.answers.push(true)
  const { groups, scan, offerCleanup } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  await editRow('profile', changed, { data: JSON.stringify({ certNumId: first, phoneNum: '1' }) })
  await offerCleanup()
  expect(await leftIds()).toEqual([1, 2])
  expect(groups.value[0]!.rows.find(({ id }) => id === changed)!.data).toContain('phoneNum')
})
