/*
 * Runs `useList` without a component: each test calls the list's methods as the page would, then
 * reads its refs. The database is replaced by the mock `load`, which answers one row unless a test
 * gives it other answers. The test platform records the toasts and holds the storage, and it is
 * installed again before each test. Lists created within one test share that storage, which is how
 * restoring filters can be tested.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import type { UploadOutcome } from '@/upload/upload'
import type { ListConfig, ListRow, PagedRows } from './types'
import { useList } from './use-list'

type Row = ListRow & { complete?: boolean }

const createRow = (id: number, complete = true): Row => ({
  id,
  residentName: '李四',
  certNumId: '1',
  complete,
})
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
    // Rows come from `createRow` as complete, so only a test that passes `false` gets a row that
    // can't be selected.
    accepts: ({ complete }) => complete === true,
    refusal: (count) => `${count}条不能上传`,
  },
  emptyHint: '',
}

let feedback: TestFeedback

beforeEach(() => {
  feedback = installTestPlatform().feedback
  load.mockReset()
  load.mockResolvedValue({ rows: [createRow(1)], total: 1, listed: 1 })
})

it('ignores the result of a query if a later one has started', async () => {
  let resolveFirst = (_page: PagedRows<Row>) => {}
  load.mockReturnValueOnce(new Promise((resolve) => (resolveFirst = resolve)))
  const list = useList(config)
  // Not awaited, so this query is still open when the search below starts the second one.
  const firstQuery = list.getDataList()
  await list.btnSearch({ searchText: '李' })
  // Answers last, although it was asked first. `runQuery` compares its number 1 with the counter,
  // now 2, and returns before it changes the rows or `loading`.
  resolveFirst({ rows: [], total: 0, listed: 0 })
  await firstQuery
  expect(list.listData.value).toHaveLength(1)
  expect(list.loading.value).toBe(false)
})

it('counts the residents whose latest record doesn’t meet the filters, but an earlier one does', async () => {
  load.mockResolvedValue({ rows: [], total: 8, listed: 0 })
  const list = useList(config)
  await list.getDataList()
  // Total minus listed is already 8 here, but without an active filter the count stays 0.
  expect(list.earlierCount.value).toBe(0)
  await list.btnSearch({ status: '未上传' })
  expect(list.earlierCount.value).toBe(8)
})

it('keeps the rows and shows a message when a query fails', async () => {
  const list = useList(config)
  await list.getDataList()
  // `runQuery` also logs the failure to the console, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  load.mockRejectedValue(new Error('disk I/O error'))
  await list.btnSearch()
  // The row survives because `config` doesn't set `emptiesOnFailure`.
  expect(list.listData.value).toHaveLength(1)
  expect(feedback.toasts).toEqual(['查询失败，请重试'])
})

it('restores the last filters, and resets all except the grid and the switches', async () => {
  await useList(config).btnSearch({ status: '未上传', dueRange: ['2026-01-01', '2026-01-31'], checked: true })
  // This list has its own storage key, so it leaves the filters saved above alone and changes only
  // the grid, which all lists share.
  await useList({ ...config, filterStorageKey: 'other_filters' }).btnSearch({ divisionId: '02' })
  const list = useList(config)
  expect(list.formData.value).toMatchObject({ status: '未上传', checked: true, divisionId: '02' })
  // Counts `status` and `dueRange`, the field of the quarter filter `due`. The switch and the grid
  // differ from their defaults too, but aren't counted.
  expect(list.activeFilterCount.value).toBe(2)
  await list.btnReset()
  expect(list.formData.value).toEqual({ ...filters, checked: true, divisionId: '02' })
  expect(list.activeFilterCount.value).toBe(0)
})

it('goes back a page when the last page becomes empty', async () => {
  const list = useList(config)
  await list.changePage(3)
  // Only the reload of page 3 is empty. The calls after it get the default row again, so the list
  // stops at page 2 and doesn't go on to page 1.
  load.mockResolvedValueOnce({ rows: [], total: 40, listed: 40 })
  await list.initData()
  expect(list.pageCurrent.value).toBe(2)
})

it.each([
  {
    grid: '01',
    title: 'explains that a saved record belongs to another grid',
    toasts: [expect.stringContaining('不在所选网格内')],
  },
  { grid: '02', title: 'shows no message if a saved record is in the list', toasts: [] },
])('$title', async ({ grid, toasts }) => {
  // The list itself stays empty, because its search text is "". The toast therefore depends on the
  // two lookups after the save. With grid "01", the lookup in "02" finds nothing and the one
  // without a grid finds row 7, so the message appears. With grid "02", the first lookup already
  // finds it.
  load.mockImplementation(async ({ searchText, divisionId }) => {
    const isMatch = searchText === '7' && ['', grid].includes(divisionId)
    return { rows: isMatch ? [createRow(7)] : [], total: 0, listed: 0 }
  })
  const list = useList(config)
  await list.btnSearch({ divisionId: '02' })
  await list.initData('7')
  expect(feedback.toasts).toEqual(toasts)
})

it('shows the next page when records change while it loads', async () => {
  const createPage = (id: number) => ({ rows: [createRow(id)], total: 40, listed: 40 })
  load.mockImplementation(async (_filters, { number }) => createPage(number))
  const list = useList(config)
  await list.getDataList()
  // `changePage` sets the page number to 2 at once, while row 1 is still displayed. `initData`
  // must then not keep the displayed rows in place, or row 1 would be fetched from the first page
  // and stand above row 2.
  await Promise.all([list.changePage(2), list.initData()])
  expect(list.listData.value).toEqual(createPage(2).rows)
})

it('deselects rows that the doctor no longer sees', async () => {
  load.mockImplementation(async (_filters, { number }) => ({
    rows: [createRow(number)],
    total: 40,
    listed: 40,
  }))
  const list = useList(config)
  await list.getDataList()
  list.selectionChange(list.listData.value)
  // Of two reloads at once, only the later one sets the rows. The selection is matched by id, so
  // it survives although `load` creates new row objects.
  await Promise.all([list.initData(), list.initData()])
  expect(list.selectedList.value).toEqual(list.listData.value)

  const pageChange = list.changePage(2)
  // `changePage` has already cleared the selection, but row 1 is still on the screen and can be
  // ticked. It has to be dropped when page 2 arrives.
  list.selectionChange(list.listData.value)
  await pageChange
  expect([list.listData.value, list.selectedList.value]).toEqual([[createRow(2)], []])
})

it('selects only rows that can be uploaded', () => {
  const list = useList(config)
  const [completeRow, ...incompleteRows] = [createRow(1), createRow(2, false), createRow(3, false)] as const
  list.selectionChange([completeRow, ...incompleteRows])
  expect(list.selectedList.value).toEqual([completeRow])
  expect(feedback.toasts).toEqual(['2条不能上传'])
})

it('keeps the rows selected until they are uploaded', async () => {
  // Without an address, `uploadSelected` would stop with a message before it calls `upload`.
  platform.storage.set('sysWebUrl', 'http://server')
  const stateDuringUpload: unknown[] = []
  const upload = async () => {
    // Runs in the middle of `batchUpload`, the only moment at which `isSending` is true. `list` is
    // declared further down, which works because this function isn't called before then.
    stateDuringUpload.push(list.isSending.value, list.selectedList.value)
    return { message: '' } as UploadOutcome
  }
  const list = useList({ ...config, upload })
  await list.getDataList()
  list.selectionChange(list.listData.value)
  await list.batchUpload()
  expect(stateDuringUpload).toEqual([true, [createRow(1)]])
  expect([list.isSending.value, list.selectedList.value]).toEqual([false, []])
})
