import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import type { UploadOutcome } from '@/upload/upload'
import type { ListConfig, ListRow, PagedRows } from './types'
import { useList } from './use-list'

type Row = ListRow & { complete?: boolean }

const row = (id: number, complete = true): Row => ({ id, residentName: '李四', certNumId: '1', complete })
const load = vi.fn<ListConfig<Row, typeof filters>['load']>()

const filters = { searchText: '', divisionId: '', status: '0', dueRange: [] as string[], checked: false }
const config: ListConfig<Row, typeof filters> = {
  pageCode: '',
  filters,
  filterStorageKey: 'some_filters',
  controls: [
    { control: 'choice', field: 'status', options: [] },
    { control: 'quarter', field: 'due', label: '', counted: { tableName: '' } },
    { control: 'switch', field: 'checked', label: '' },
  ],
  load,
  columns: [],
  toolbar: {},
  actions: {},
  ticks: {
    accepts: ({ complete }) => complete === true,
    refusal: (count) => `${count}条不能上传`,
  },
  emptyHint: '',
}

let feedback: TestFeedback

beforeEach(() => {
  feedback = installTestPlatform().feedback
  load.mockReset()
  load.mockResolvedValue({ rows: [row(1)], total: 1, listed: 1 })
})

it('drops an answer that a later question has overtaken', async () => {
  let answerFirst = (_page: PagedRows<Row>) => {}
  load.mockReturnValueOnce(new Promise((resolve) => (answerFirst = resolve)))
  const list = useList(config)
  const first = list.getDataList()
  await list.btnSearch({ searchText: '李' })
  answerFirst({ rows: [], total: 0, listed: 0 })
  await first
  expect(list.listData.value).toHaveLength(1)
  expect(list.loading.value).toBe(false)
})

it('says of how many residents only earlier records meet the filters', async () => {
  load.mockResolvedValue({ rows: [], total: 8, listed: 0 })
  const list = useList(config)
  await list.getDataList()
  expect(list.earlierCount.value).toBe(0)
  await list.btnSearch({ status: '未上传' })
  expect(list.earlierCount.value).toBe(8)
})

it('keeps the rows and says so when a query fails', async () => {
  const list = useList(config)
  await list.getDataList()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  load.mockRejectedValue(new Error('disk I/O error'))
  await list.btnSearch()
  expect(list.listData.value).toHaveLength(1)
  expect(feedback.toasts).toEqual(['查询失败，请重试'])
})

it('opens with the filters of its last query, and the grid that another list has chosen', async () => {
  await useList(config).btnSearch({ status: '未上传', dueRange: ['2026-01-01', '2026-01-31'], checked: true })
  await useList({ ...config, filterStorageKey: 'other_filters' }).btnSearch({ divisionId: '02' })
  const list = useList(config)
  expect(list.formData.value).toMatchObject({ status: '未上传', checked: true, divisionId: '02' })
  expect(list.activeFilterCount.value).toBe(2)
  await list.btnReset()
  expect(list.formData.value).toEqual({ ...filters, checked: true, divisionId: '02' })
  expect(list.activeFilterCount.value).toBe(0)
})

it('goes back a page when the last one has lost its only row', async () => {
  const list = useList(config)
  await list.changePage(3)
  load.mockResolvedValueOnce({ rows: [], total: 40, listed: 40 })
  await list.initData()
  expect(list.pageCurrent.value).toBe(2)
})

it.each([
  { grid: '01', of: 'another grid', toasts: [expect.stringContaining('不在所选网格内')] },
  { grid: '02', of: 'this grid', toasts: [] },
])('says why a record of $of that was just saved is missing', async ({ grid, toasts }) => {
  load.mockImplementation(async ({ searchText, divisionId }) => {
    const isAsked = searchText === '7' && ['', grid].includes(divisionId)
    return { rows: isAsked ? [row(7)] : [], total: 0, listed: 0 }
  })
  const list = useList(config)
  await list.btnSearch({ divisionId: '02' })
  await list.initData('7')
  expect(feedback.toasts).toEqual(toasts)
})

it('shows the next page alone when records change while it is on its way', async () => {
  const pageOf = (id: number) => ({ rows: [row(id)], total: 40, listed: 40 })
  load.mockImplementation(async (_filters, { number }) => pageOf(number))
  const list = useList(config)
  await list.getDataList()
  await Promise.all([list.changePage(2), list.initData()])
  expect(list.listData.value).toEqual(pageOf(2).rows)
})

it('keeps no row ticked that the doctor no longer sees', async () => {
  load.mockImplementation(async (_filters, { number }) => ({ rows: [row(number)], total: 40, listed: 40 }))
  const list = useList(config)
  await list.getDataList()
  list.selectionChange(list.listData.value)
  await Promise.all([list.initData(), list.initData()])
  expect(list.selectedList.value).toEqual(list.listData.value)

  const changed = list.changePage(2)
  list.selectionChange(list.listData.value)
  await changed
  expect([list.listData.value, list.selectedList.value]).toEqual([[row(2)], []])
})

it('ticks only what can be uploaded', () => {
  const list = useList(config)
  const [complete, ...others] = [row(1), row(2, false), row(3, false)] as const
  list.selectionChange([complete, ...others])
  expect(list.selectedList.value).toEqual([complete])
  expect(feedback.toasts).toEqual(['2条不能上传'])
})

it('leaves the rows ticked for as long as they are on their way', async () => {
  platform.storage.set('sysWebUrl', 'http://server')
  const seen: unknown[] = []
  const upload = async () => {
    seen.push(list.isSending.value, list.selectedList.value)
    return { message: '' } as UploadOutcome
  }
  const list = useList({ ...config, upload })
  await list.getDataList()
  list.selectionChange(list.listData.value)
  await list.batchUpload()
  expect(seen).toEqual([true, [row(1)]])
  expect([list.isSending.value, list.selectedList.value]).toEqual([false, []])
})
