/** The state of a list page: its filters, its rows, and the selected rows. */
import { computed, ref, shallowRef } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { getSysWebUrl } from '@/config/cache'
import { platform } from '@/platform'
import type { Inputter } from '@/upload/upload'
import { keepRowPositions } from './row-positions'
import { loadCache, saveCache, saveSelectedGrid } from './stored-filters'
import type { FilterControl, Filters, FurtherUpload, ListConfig, ListRow, PagedRows } from './types'

const DEFAULT_PAGE_SIZE = 20
/** For this long after an upload, a second tap shows no hint, because the hint would replace the result's message. */
const RESULT_DISPLAY_MS = 1_000

/** Returns the field that holds the value of a filter. */
export const getFilterField = (control: FilterControl) =>
  control.control === 'quarter' ? `${control.field}Range` : control.field

interface ListCallbacks {
  /** Returns undefined if the doctor cancels the upload. */
  askInputter?: () => Promise<{ inputter?: Inputter } | undefined>
  /** Scrolls to the first row after another page or search has loaded. */
  showTop?: () => void
}

export function useList<Row extends ListRow, PageFilters extends Filters>(
  config: ListConfig<Row, PageFilters>,
  { askInputter = async () => ({}), showTop }: ListCallbacks = {},
) {
  const { filters, filterStorageKey, controls, ticks, upload, pageSize = DEFAULT_PAGE_SIZE } = config
  const formData = shallowRef(loadCache(filters, filterStorageKey))
  const listData = shallowRef<readonly Row[]>([])
  const totalRowCount = ref(0)
  /**
   * Number of rows on all pages. `totalRowCount` also counts residents whose latest record doesn't meet the filters, but
   * an earlier one does.
   */
  const listedCount = ref(0)
  const pageCurrent = ref(1)
  const loading = ref(true)
  const hasQueryFailed = ref(false)
  const selectedList = shallowRef<readonly Row[]>([])
  const uploadLoading = ref(false)
  /** Whether records are being sent. `uploadLoading` also covers the questions to the doctor before that. */
  const isSending = ref(false)
  let queryCount = 0
  let uploadResultShownAt = Number.NEGATIVE_INFINITY
  /** Page number of the displayed rows. While another page loads, `pageCurrent` is already the new number. */
  let shownPageNumber = 0

  const isRowSelectable = (row: Row) => ticks?.accepts?.(row) ?? true
  const loadPage = (number: number) => config.load(formData.value, { number, size: pageSize })

  /** Loads the page again, and keeps saved rows in their places although they have moved to the first page. */
  async function reloadInPlace(shownRows: readonly Row[]): Promise<PagedRows<Row>> {
    const reloadedPage = await loadPage(pageCurrent.value)
    const hasMissingRow = shownRows.some(({ id }) => !reloadedPage.rows.some((row) => row.id === id))
    const firstPageRows =
      pageCurrent.value > 1 && hasMissingRow ? (await loadPage(1)).rows : reloadedPage.rows
    return {
      ...reloadedPage,
      rows: reloadedPage.rows.length
        ? keepRowPositions({ shownRows, pageRows: reloadedPage.rows, firstPageRows })
        : [],
    }
  }

  /**
   * Loads rows, and returns whether that succeeded. The old rows stay on the screen until then. The result is ignored if
   * a later query has started meanwhile.
   */
  async function runQuery(load: () => Promise<PagedRows<Row>>): Promise<boolean> {
    const queryNumber = ++queryCount
    const queriedPageNumber = pageCurrent.value
    saveCache(formData.value, filterStorageKey)
    loading.value = true
    const loadedPage = await load().catch((error) => {
      console.error('列表查询失败', error)
    })
    if (queryNumber !== queryCount) return false
    loading.value = false
    hasQueryFailed.value = !loadedPage
    if (!loadedPage) $toast('查询失败，请重试')
    if (loadedPage || config.emptiesOnFailure) {
      listData.value = loadedPage?.rows ?? []
      totalRowCount.value = loadedPage?.total ?? 0
      listedCount.value = loadedPage?.listed ?? 0
      shownPageNumber = queriedPageNumber
    }
    // Deselects rows that the doctor no longer sees, such as one selected while another page was loading.
    const selectedIds = new Set(selectedList.value.map(({ id }) => id))
    selectedList.value = listData.value.filter((row) => selectedIds.has(row.id) && isRowSelectable(row))
    return !!loadedPage
  }

  async function getDataList(): Promise<void> {
    selectedList.value = []
    if (await runQuery(() => loadPage(pageCurrent.value))) showTop?.()
  }

  async function changePage(pageNumber: number): Promise<void> {
    if (pageNumber === pageCurrent.value) return
    pageCurrent.value = pageNumber
    await getDataList()
  }

  /** After a save, tells the doctor if the resident is missing from the list because of the selected grid. */
  async function explainMissingResident(certNumId: string): Promise<void> {
    const { divisionId } = formData.value
    if (!divisionId || listData.value.some((row) => isSameIdNumber(row.certNumId, certNumId))) return
    const isListedWith = async (changes: Filters) => {
      const changedFilters = { ...formData.value, searchText: certNumId, ...changes }
      return (await config.load(changedFilters, { number: 1, size: 1 })).rows.length > 0
    }
    if (!(await isListedWith({})) && (await isListedWith({ divisionId: '' }))) {
      $toast('已保存。这位居民不在所选网格内，所以列表中没有显示')
    }
  }

  /** Reloads the list after records have changed, and goes back a page if the last one is now empty. */
  async function initData(savedIdNumber = ''): Promise<void> {
    // While another page loads, the displayed rows aren't those of the new page, so they can't keep their places.
    const shownRows = shownPageNumber === pageCurrent.value ? listData.value : []
    const hasReloaded = await runQuery(() => reloadInPlace(shownRows))
    if (hasReloaded && !listData.value.length && pageCurrent.value > 1)
      await changePage(pageCurrent.value - 1)
    if (savedIdNumber)
      await explainMissingResident(savedIdNumber).catch((error) => console.warn('列表查询失败', error))
  }

  async function btnSearch(changes: Filters = {}): Promise<void> {
    formData.value = { ...formData.value, ...changes }
    if (changes.divisionId !== undefined) saveSelectedGrid(String(changes.divisionId))
    pageCurrent.value = 1
    await getDataList()
  }

  /** Keeps the grid and the switches, because they belong to the doctor's way of working and not to a search. */
  async function btnReset(): Promise<void> {
    const keptFields = [
      'divisionId',
      ...controls.flatMap((one) => (one.control === 'switch' ? one.field : [])),
    ]
    await btnSearch(
      Object.fromEntries(Object.entries(filters).filter(([field]) => !keptFields.includes(field))),
    )
  }

  const activeFilterCount = computed(() => {
    const filterFields = controls.filter(({ control }) => control !== 'switch').map(getFilterField)
    const fields = new Set(['searchText', ...filterFields])
    return [...fields].filter((field) => String(formData.value[field]) !== String(filters[field])).length
  })

  /** Selects rows, and tells the doctor if some of them can't be selected. */
  function selectionChange(rows: readonly Row[]): void {
    const selectableRows = rows.filter(isRowSelectable)
    selectedList.value = selectableRows
    const unselectableCount = rows.length - selectableRows.length
    if (unselectableCount && ticks?.refusal) $toast(ticks.refusal(unselectableCount))
  }

  async function uploadSelected(options: Omit<FurtherUpload<Row>, 'label'>): Promise<void> {
    const { hint, refusal, asksInputter, send } = options
    if (uploadLoading.value) return
    const rows = selectedList.value
    if (!rows.length) {
      if (Date.now() - uploadResultShownAt > RESULT_DISPLAY_MS) $toast(hint)
      return
    }
    if (config.asksAddress !== false && !getSysWebUrl()) return $toast('请先设置上传地址!')
    uploadLoading.value = true
    try {
      const refusalReason = await refusal(rows)
      if (refusalReason) return $toast(refusalReason)
      const inputterAnswer = asksInputter === false ? {} : await askInputter()
      if (!inputterAnswer) return
      isSending.value = true
      const { message } = await send(rows, inputterAnswer.inputter)
      // Reloads through an event, because the doctor may have left this list and opened it again.
      platform.events.emit('refresh', { refresh: true })
      if (message) $toast(message)
      uploadResultShownAt = Date.now()
    } finally {
      uploadLoading.value = false
      isSending.value = false
    }
  }

  async function batchUpload(): Promise<void> {
    if (!upload) return
    await uploadSelected({
      hint: '请先勾选需要上传的数据!',
      refusal: async () => undefined,
      asksInputter: config.asksInputter,
      async send(rows, inputter) {
        const outcome = await upload(rows, inputter)
        const wasSent = ({ id }: Row) => rows.some((row) => row.id === id)
        selectedList.value = selectedList.value.filter((row) => !wasSent(row))
        return outcome
      },
    })
  }

  return {
    formData,
    listData,
    totalRowCount,
    /**
     * Number of residents whose latest record doesn't meet the filters, but an earlier one does. The list doesn't show
     * them.
     */
    earlierCount: computed(() => (activeFilterCount.value ? totalRowCount.value - listedCount.value : 0)),
    pageCurrent,
    pageCount: computed(() => Math.max(1, Math.ceil(listedCount.value / pageSize))),
    loading,
    hasFailed: hasQueryFailed,
    activeFilterCount,
    selectedList,
    uploadLoading,
    isSending,
    getDataList,
    initData,
    changePage,
    btnSearch,
    btnReset,
    selectionChange,
    batchUpload,
    uploadSelected,
  }
}
