/** The state of a list page: what is asked for, which rows are there, and which of them are ticked. */
import { computed, ref, shallowRef } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { getSysWebUrl } from '@/config/cache'
import { platform } from '@/platform'
import type { Inputter } from '@/upload/upload'
import { keepRowPositions } from './keep-places'
import { loadCache, saveCache, saveGrid } from './kept-filters'
import type { FilterControl, Filters, FurtherUpload, ListConfig, ListRow, PagedRows } from './types'

const USUAL_PAGE_SIZE = 20
/** A second tap this soon after an upload must not cover what became of it. */
const DOUBLE_TAP_MS = 1_000

/** The field in which a control keeps what narrows the list. */
export const getFilterField = (control: FilterControl) =>
  control.control === 'quarter' ? `${control.field}Range` : control.field

interface ListHost {
  /** Answers nothing when the doctor thinks better of the upload. */
  askInputter?: () => Promise<{ inputter?: Inputter } | undefined>
  /** Other rows have arrived than the doctor has looked at. */
  showTop?: () => void
}

export function useList<Row extends ListRow, Chosen extends Filters>(
  config: ListConfig<Row, Chosen>,
  { askInputter = async () => ({}), showTop }: ListHost = {},
) {
  const { filters, filterStorageKey, controls, ticks, upload, pageSize = USUAL_PAGE_SIZE } = config
  const formData = shallowRef(loadCache(filters, filterStorageKey))
  const listData = shallowRef<readonly Row[]>([])
  const totalRowCount = ref(0)
  const listedCount = ref(0)
  const pageCurrent = ref(1)
  const loading = ref(true)
  /** The latest question has got no answer. */
  const hasFailed = ref(false)
  const selectedList = shallowRef<readonly Row[]>([])
  const uploadLoading = ref(false)
  /** Nobody is asked any more. */
  const isSending = ref(false)
  let latestQuery = 0
  let toldAt = Number.NEGATIVE_INFINITY
  /** The page whose rows are on the screen. */
  let shownPage = 0

  const isTickable = (row: Row) => ticks?.accepts?.(row) ?? true
  const readPage = (number: number) => config.load(formData.value, { number, size: pageSize })

  /** Who has left the page for the first one keeps his place. */
  async function readInPlace(shown: readonly Row[]): Promise<PagedRows<Row>> {
    const page = await readPage(pageCurrent.value)
    const hasLeft = shown.some(({ id }) => !page.rows.some((row) => row.id === id))
    const first = pageCurrent.value > 1 && hasLeft ? (await readPage(1)).rows : page.rows
    return { ...page, rows: page.rows.length ? keepRowPositions({ shown, page: page.rows, first }) : [] }
  }

  /** Rows stay until others arrive. An answer that a later question has overtaken is dropped. */
  async function show(read: () => Promise<PagedRows<Row>>): Promise<boolean> {
    const query = ++latestQuery
    const asked = pageCurrent.value
    saveCache(formData.value, filterStorageKey)
    loading.value = true
    const page = await read().catch((error) => {
      console.error('列表查询失败', error)
    })
    if (query !== latestQuery) return false
    loading.value = false
    hasFailed.value = !page
    if (!page) $toast('查询失败，请重试')
    if (page || config.emptiesOnFailure) {
      listData.value = page?.rows ?? []
      totalRowCount.value = page?.total ?? 0
      listedCount.value = page?.listed ?? 0
      shownPage = asked
    }
    // Nothing stays ticked that the doctor can't see, like a row that was ticked while another page was on its way.
    const ids = new Set(selectedList.value.map(({ id }) => id))
    selectedList.value = listData.value.filter((row) => ids.has(row.id) && isTickable(row))
    return !!page
  }

  async function getDataList(): Promise<void> {
    selectedList.value = []
    if (await show(() => readPage(pageCurrent.value))) showTop?.()
  }

  async function changePage(current: number): Promise<void> {
    if (current === pageCurrent.value) return
    pageCurrent.value = current
    await getDataList()
  }

  /** Says why whoever's record was just saved isn't in the list: it shows another grid. */
  async function explainAbsence(certNumId: string): Promise<void> {
    const { divisionId } = formData.value
    if (!divisionId || listData.value.some((row) => isSameIdNumber(row.certNumId, certNumId))) return
    const isListed = async (changes: Filters) => {
      const asked = { ...formData.value, searchText: certNumId, ...changes }
      return (await config.load(asked, { number: 1, size: 1 })).rows.length > 0
    }
    if (!(await isListed({})) && (await isListed({ divisionId: '' }))) {
      $toast('已保存。这位居民不在所选网格内，所以列表中没有显示')
    }
  }

  /** After records have changed: the last page may have lost its only row. */
  async function initData(saved = ''): Promise<void> {
    // Another page may be on its way, and nobody has a place there yet.
    const shown = shownPage === pageCurrent.value ? listData.value : []
    const isShown = await show(() => readInPlace(shown))
    if (isShown && !listData.value.length && pageCurrent.value > 1) await changePage(pageCurrent.value - 1)
    if (saved) await explainAbsence(saved).catch((error) => console.warn('列表查询失败', error))
  }

  async function btnSearch(changes: Filters = {}): Promise<void> {
    formData.value = { ...formData.value, ...changes }
    if (changes.divisionId !== undefined) saveGrid(String(changes.divisionId))
    pageCurrent.value = 1
    await getDataList()
  }

  /** The grid and the switches say how the doctor works, not what is looked for, and stay. */
  async function btnReset(): Promise<void> {
    const staying = ['divisionId', ...controls.flatMap((one) => (one.control === 'switch' ? one.field : []))]
    await btnSearch(Object.fromEntries(Object.entries(filters).filter(([field]) => !staying.includes(field))))
  }

  const activeFilterCount = computed(() => {
    const narrowing = controls.filter(({ control }) => control !== 'switch').map(getFilterField)
    const fields = new Set(['searchText', ...narrowing])
    return [...fields].filter((field) => String(formData.value[field]) !== String(filters[field])).length
  })

  /** Says once why some can't be ticked. */
  function selectionChange(rows: readonly Row[]): void {
    const accepted = rows.filter(isTickable)
    selectedList.value = accepted
    const refused = rows.length - accepted.length
    if (refused && ticks?.refusal) $toast(ticks.refusal(refused))
  }

  async function uploadTicked(what: Omit<FurtherUpload<Row>, 'label'>): Promise<void> {
    const { hint, refusal, asksInputter, send } = what
    if (uploadLoading.value) return
    const rows = selectedList.value
    if (!rows.length) {
      if (Date.now() - toldAt > DOUBLE_TAP_MS) $toast(hint)
      return
    }
    if (config.asksAddress !== false && !getSysWebUrl()) return $toast('请先设置上传地址!')
    uploadLoading.value = true
    try {
      const reason = await refusal(rows)
      if (reason) return $toast(reason)
      const asked = asksInputter === false ? {} : await askInputter()
      if (!asked) return
      isSending.value = true
      const { message } = await send(rows, asked.inputter)
      // The doctor may have left this list and opened it anew.
      platform.events.emit('refresh', { refresh: true })
      if (message) $toast(message)
      toldAt = Date.now()
    } finally {
      uploadLoading.value = false
      isSending.value = false
    }
  }

  async function batchUpload(): Promise<void> {
    if (!upload) return
    await uploadTicked({
      hint: '请先勾选需要上传的数据!',
      refusal: async () => undefined,
      asksInputter: config.asksInputter,
      async send(rows, inputter) {
        const outcome = await upload(rows, inputter)
        const isSent = ({ id }: Row) => rows.some((row) => row.id === id)
        selectedList.value = selectedList.value.filter((row) => !isSent(row))
        return outcome
      },
    })
  }

  return {
    formData,
    listData,
    totalRowCount,
    /** Residents of whom only earlier records meet the filters: the list shows the latest of each. */
    earlierCount: computed(() => (activeFilterCount.value ? totalRowCount.value - listedCount.value : 0)),
    pageCurrent,
    pageCount: computed(() => Math.max(1, Math.ceil(listedCount.value / pageSize))),
    loading,
    hasFailed,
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
    uploadTicked,
  }
}
