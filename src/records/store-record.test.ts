/*
 * Saves contracts with `saveRecord` and reads the row back to see which side won. The data differs
 * on purpose between the row at opening, the page, and the row at the time of the save, so each
 * value in the result shows where it came from. Only the merging of lists is tested without a
 * save, on `mergeEdit` itself.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, findModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { mergeEdit, saveRecord } from './store-record'
import type { StoredRecord } from './stored-record'

const recordInRow = { name: '李秀英', phone: '139', term: 1 }
/** The page adds the team by itself. */
const recordOnPage = { ...recordInRow, term: '1', team: 'T1' }

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('personSign')
})

/**
 * Passing undefined as `id` would also give 7, so the test of a new record has to call
 * `saveRecord` directly.
 */
const save = (now: StoredRecord, id: number | undefined = 7) =>
  saveRecord({
    table: 'personSign',
    edit: { id, read: recordInRow, shown: recordOnPage, now },
    columns: (record) => ({ data: JSON.stringify(record) }),
  })

it.each<[what: string, now: StoredRecord, status: string, stored: StoredRecord]>([
  [
    'writes nothing if nothing was changed',
    recordOnPage,
    '已上传',
    { ...recordInRow, phone: '138', no: 'GR1' },
  ],
  [
    'stores changes and additions of the page, and keeps newer values of the row',
    { ...recordOnPage, name: '李秀兰' },
    '未上传',
    { ...recordOnPage, name: '李秀兰', phone: '138', no: 'GR1' },
  ],
  [
    'prefers a change on the page to a newer value of the row',
    { ...recordOnPage, phone: '' },
    '未上传',
    { ...recordOnPage, phone: '', no: 'GR1' },
  ],
])('%s', async (_, now, uploadStatus, stored) => {
  // Plays the part of a change made while the page was open: compared with `recordInRow`, the
  // phone went from 139 to 138 and `no` was added.
  const changedRecord = { ...recordInRow, phone: '138', no: 'GR1' }
  await addModel('personSign', { id: 7, uploadStatus: '已上传', data: JSON.stringify(changedRecord) })
  const { record } = await save(now)
  const [row] = await findModel<{ data: string }>('personSign', 'id = 7')
  expect(row).toMatchObject({ uploadStatus })
  expect(JSON.parse(row!.data)).toEqual(stored)
  // Even if nothing is written, the returned record has `no` from the row and `team` from the
  // page.
  expect(record).toMatchObject({ no: 'GR1', team: 'T1' })
})

it('merges a list row by row if it was changed on the page and in the stored record', () => {
  const members = [
    { certNumId: 'A', name: '李秀英' },
    { certNumId: 'B', name: '王伟' },
  ]
  const [li, wang] = members
  const son = { certNumId: 'C', name: '王小宝' }
  const edit = { read: { members }, shown: { members }, now: { members: [li, wang, son] } }
  const stored = { members: [{ ...li, name: '李秀兰' }, wang] }
  expect(mergeEdit(edit, stored)).toEqual({ members: [...stored.members, son] })
})

it('uploads a refused record again after a save, even without changes', async () => {
  // The filled `reason` makes `saveRecord` write although `shown` equals `now`. The write empties
  // it, so another unchanged save would leave the row alone.
  await addModel('personSign', { id: 7, uploadStatus: '上传失败', reason: '居民已迁出', data: '{}' })
  await save(recordOnPage)
  expect(await findModel('personSign')).toMatchObject([{ uploadStatus: '未上传', reason: '' }])
})

it('stores a new record even without changes by the doctor, but refuses to save to a deleted row', async () => {
  const { id } = await saveRecord({
    table: 'personSign',
    edit: { read: recordInRow, shown: recordOnPage, now: recordOnPage },
    columns: () => ({}),
  })
  expect(await findModel('personSign', 'id = ?', [id])).toMatchObject([{ uploadStatus: '未上传' }])
  // An `id` whose row is marked as deleted must fail, and not fall through to the branch that
  // inserts a new row.
  await addModel('personSign', { id: 7, is_deleted: 1 })
  await expect(save(recordOnPage)).rejects.toThrow('这份个人签约已不存在，可能已被删除')
})
