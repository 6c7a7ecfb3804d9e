/*
 * Checks how duplicate archives are found, labelled, tried on the server and cleaned up. The
 * database tests fill the profile table through addArchive, and the later ones drive
 * useDuplicateArchives against a sample server whose answers can be disturbed. The doctor's
 * replies are queued in device.feedback.answers before the calls that ask for them. Outcomes are
 * then read from the table, the recorded requests, the test states or the toasts.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, editRow, findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { useSampleServer } from '../../../sample/testing'
import { installTestDevice } from '../../upload/testing'
import { buildProfileDuplicateRowMark, collectActiveProfileDuplicateGroups } from './duplicate-archives'
import { useDuplicateArchives } from './use-duplicate-archives'

/**
 * The second number ends in X, so it can be stored in lower case to check that capitals make no
 * difference to the grouping.
 */
const [firstIdNumber, secondIdNumber] = ['330106195203080016', '33010619610914003X']

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>

// Vitest runs the returned function after each test, which gives console.error its real behaviour
// back.
beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  device = await installTestDevice(sample)
  return () => vi.restoreAllMocks()
})

/**
 * A higher id also means a later change unless `columns` says otherwise, because the spread comes
 * last and replaces the defaults. The id in bldType makes the form contents of each archive
 * different.
 */
const addArchive = (id: number, certNumId: string, columns: object = {}) =>
  addModel('profile', {
    id,
    certNumId,
    lastTime: id,
    uploadStatus: '未上传',
    data: JSON.stringify({ certNumId, residentName: '王秀英', bldType: String(id) }),
    ...columns,
  })

/**
 * Sorting without a comparator compares numbers as text, which gives the right order here because
 * the ids have one digit.
 */
const readRemainingIds = async () =>
  (await findModel<{ id: number }>('profile', notDeletedCondition())).map(({ id }) => id).sort()

// Archives 1 and 2 match only after trimming and capitalising. Archive 1 is kept although 2 is
// newer, because it has an itemId. Archives 4 and 5 share lastTime 9, so the higher id comes first
// and is kept. Archive 6 has no partner, 7 and 8 have no ID number, and 9 is deleted, so it
// doesn't raise the second group to three.
it('finds residents with several archives, and lists those with the most archives first', async () => {
  await addArchive(1, secondIdNumber.toLowerCase(), { itemId: '7', lastTime: 1 })
  await addArchive(2, ` ${secondIdNumber} `, { lastTime: 9 })
  await addArchive(3, firstIdNumber, { lastTime: 5 })
  await addArchive(4, firstIdNumber, { lastTime: 9 })
  await addArchive(5, firstIdNumber, { lastTime: 9 })
  await addArchive(6, '330106195203080099')
  await addArchive(7, '')
  await addArchive(8, '')
  await addArchive(9, secondIdNumber, { is_deleted: 1 })
  const groups = await collectActiveProfileDuplicateGroups()
  expect(groups.map(({ rows, ...group }) => ({ ...group, ids: rows.map(({ id }) => id) }))).toEqual([
    { normalizedCertNumId: firstIdNumber, keeperId: 5, ids: [5, 4, 3] },
    { normalizedCertNumId: secondIdNumber, keeperId: 1, ids: [2, 1] },
  ])
})

const archiveRow = {
  ...{
    id: 1,
    normalizedCertNumId: firstIdNumber,
    residentName: '',
    itemId: null,
    lastTime: 1,
    compeleteRate: '',
  },
  ...{ uploadStatus: '', reason: '', data: '' },
}
const refusedTest = { state: 'not-uploadable', reasonText: '' } as const

// An itemId of 0 counts as a server identifier, while the status text still follows the empty
// uploadStatus. For an archive that isn't kept, an itemId outranks a refused test, and a stored
// failure with a reason is enough for 不能上传 without any test.
it.each([
  [true, { itemId: 0 }, undefined, '保留 · 已上传后台', '未上传'],
  [true, {}, { state: 'uploadable', reasonText: '' } as const, '保留 · 已上传后台', '已上传（本次测试）'],
  [true, {}, refusedTest, '保留 · 建议上传', '未上传'],
  [false, { itemId: '5', uploadStatus: '已上传' }, refusedTest, '建议清理', '已上传'],
  [false, {}, refusedTest, '不能上传', '未上传'],
  [false, { uploadStatus: '上传失败', reason: '居民已迁出' }, undefined, '不能上传', '上传失败'],
  [false, {}, undefined, '建议清理', '未上传'],
])(
  'describes an archive (selected to be kept: %s) with the columns %o',
  (isKeeper, columns, test, markTag, displayStatusText) => {
    const mark = buildProfileDuplicateRowMark({ ...archiveRow, ...columns }, isKeeper, test)
    expect(mark).toMatchObject({ markTag, displayStatusText })
  },
)

/**
 * Counts attempts, not successes: refused and dropped requests are included.
 */
const countUploads = () => device.requests.filter(({ url }) => url.includes('uploadBaseInfo')).length

// The latest archive goes first, so the order is 3, 2, 1. The single disturbance refuses 3, the
// server accepts 2, and 1 gets its state without being sent, which makes two requests. The keeper
// moves from 3 to 2, and the cleanup must follow that move.
it('uploads duplicate archives one by one until the server accepts one, and keeps that one', async () => {
  for (const id of [1, 2, 3]) await addArchive(id, firstIdNumber)
  await sample.disturb({
    path: 'uploadBaseInfo',
    answer: 'refuse',
    certNumId: firstIdNumber,
    msg: '姓名不符',
    times: 1,
  })
  device.feedback.answers.push(true, true)
  const { groups, testStates, scan, offerCleanup } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  expect(countUploads()).toBe(2)
  expect(groups.value[0]).toMatchObject({ keeperId: 2 })
  expect([3, 2, 1].map((id) => testStates.get(id))).toEqual([
    { state: 'not-uploadable', reasonText: '姓名不符' },
    { state: 'uploadable', reasonText: '' },
    { state: 'not-uploadable', reasonText: '同证号的保留份已上传成功，这一份不再上传' },
  ])
  await offerCleanup()
  expect(await readRemainingIds()).toEqual([2])
})

// A lost connection says nothing about the archive itself. The run therefore stops after the first
// request, leaves no state behind and ends the testing phase.
it('marks no archive as refused if the server can’t be reached', async () => {
  for (const id of [1, 2]) await addArchive(id, firstIdNumber)
  await sample.disturb({ path: 'uploadBaseInfo', answer: 'drop' })
  device.feedback.answers.push(true)
  const { testStates, isTesting, scan } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  expect([countUploads(), testStates.size, isTesting.value]).toEqual([1, 0, false])
  expect(device.feedback.toasts).toEqual(['网络请求失败，请检查网络连接后重试'])
})

it.each([
  ['an archive to delete', 1],
  ['the archive to keep', 2],
])('deletes nothing after a change to %s', async (_what, changedId) => {
  await addArchive(1, firstIdNumber)
  await addArchive(2, firstIdNumber, { itemId: '5' })
  device.feedback.answers.push(true)
  const { groups, scan, offerCleanup } = useDuplicateArchives(
    () => true,
    () => {},
  )
  await scan()
  // The edit happens after the scan, so the rows held in `groups` no longer equal the stored ones,
  // and the cleanup must give up even if only the archive to keep has changed.
  await editRow('profile', changedId, { data: JSON.stringify({ certNumId: firstIdNumber, phoneNum: '1' }) })
  await offerCleanup()
  expect(await readRemainingIds()).toEqual([1, 2])
  // The new phone number can only be here if the aborted cleanup scanned again and replaced the
  // old rows.
  expect(groups.value[0]!.rows.find(({ id }) => id === changedId)!.data).toContain('phoneNum')
})
