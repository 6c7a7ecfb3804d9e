import { beforeEach, expect, it } from 'vitest'
import { addModel, findModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { mergeEdit, saveRecord } from './store-record'
import type { StoredRecord } from './stored'

const read = { name: '李秀英', phone: '139', term: 1 }
/** The page proposes a team by itself. */
const shown = { ...read, term: '1', team: 'T1' }

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('personSign')
})

const save = (now: StoredRecord, id: number | undefined = 7) =>
  saveRecord({
    table: 'personSign',
    edit: { id, read, shown, now },
    columns: (record) => ({ data: JSON.stringify(record) }),
  })

it.each<[what: string, now: StoredRecord, status: string, stored: StoredRecord]>([
  ['writes nothing when nothing was changed', shown, '已上传', { ...read, phone: '138', no: 'GR1' }],
  [
    'stores what was changed and proposed, beside what has changed in the row since',
    { ...shown, name: '李秀兰' },
    '未上传',
    { ...shown, name: '李秀兰', phone: '138', no: 'GR1' },
  ],
  [
    'lets the page win where both have changed something',
    { ...shown, phone: '' },
    '未上传',
    { ...shown, phone: '', no: 'GR1' },
  ],
])('%s', async (_, now, uploadStatus, stored) => {
  const meanwhile = { ...read, phone: '138', no: 'GR1' }
  await addModel('personSign', { id: 7, uploadStatus: '已上传', data: JSON.stringify(meanwhile) })
  const { record } = await save(now)
  const [row] = await findModel<{ data: string }>('personSign', 'id = 7')
  expect(row).toMatchObject({ uploadStatus })
  expect(JSON.parse(row!.data)).toEqual(stored)
  expect(record).toMatchObject({ no: 'GR1', team: 'T1' })
})

it('joins a list that both have changed row by row', () => {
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

it('lets a record go up again that was refused, also when nothing was changed', async () => {
  await addModel('personSign', { id: 7, uploadStatus: '上传失败', reason: '居民已迁出', data: '{}' })
  await save(shown)
  expect(await findModel('personSign')).toMatchObject([{ uploadStatus: '未上传', reason: '' }])
})

it('stores a new record also as it was opened, and none in a row that was deleted', async () => {
  const { id } = await saveRecord({
    table: 'personSign',
    edit: { read, shown, now: shown },
    columns: () => ({}),
  })
  expect(await findModel('personSign', 'id = ?', [id])).toMatchObject([{ uploadStatus: '未上传' }])
  await addModel('personSign', { id: 7, is_deleted: 1 })
  await expect(save(shown)).rejects.toThrow('这份个人签约已不存在，可能已被删除')
})
