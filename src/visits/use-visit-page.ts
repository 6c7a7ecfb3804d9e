/** The page of one visit, whatever its kind: open, look back, save, and go on from there. */
import { computed, nextTick, reactive, ref, shallowRef, watch } from 'vue'
import { hasDisease } from '@/common/completeness'
import { errorText, translateError } from '@/common/errors'
import { scrollToError } from '@/common/scroll'
import { $toast } from '@/common/toast'
import { checkForm, messagesOf } from '@/forms/checks'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { useRecordPage } from '@/forms/use-record-page'
import { findPage } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goBack, $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { proposeNextDate, renewNextDate } from './dates'
import type { VisitKind } from './kind'
import { CannotOpenVisit, openVisit } from './open-visit'
import { saveVisit } from './save-visit'
import { openSpecialArchive, readArchive, touchSpecialArchive } from './special-archive'
import { formOf, type HistoryItem, readVisitDates, visitWithId } from './stored-visits'

/** The visit didn't take place: the resident is away for now, or no longer looked after. */
const NOT_VISITED = ['2', '3']
const ASKED_WITHOUT_VISIT = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

export function useVisitPage(kind: VisitKind) {
  const app = useAppStore()
  const state = reactive({ editing: false, locked: false })
  const form = useForm({ table: kind.form, record: kind.blank, settings: () => app.setOptions, state })
  const root = ref<HTMLElement>()
  const loading = ref(true)
  const id = ref<number>()
  let isFirst = false

  /** Earlier visits; while one is looked at, the open record waits aside and nothing can be written. */
  const history = shallowRef<HistoryItem[]>([])
  const viewedId = ref<number>()
  let setAside: FormRecord | undefined

  const certNumId = () => String(form.record.certNumId ?? '')

  const readHistory = async () => {
    history.value = await readVisitDates(kind.type, certNumId()).catch((error) => {
      console.warn('读取历史随访失败', error)
      return []
    })
  }

  async function viewHistory(chosen: number | undefined): Promise<void> {
    if (chosen === undefined || chosen === id.value) {
      if (setAside) form.load(setAside)
      // What watches the record mustn't take its return for something that the doctor did.
      await nextTick()
      setAside = undefined
    } else {
      const visit = await visitWithId(chosen)
      const record = visit && formOf(visit)
      if (!record) return $toast('数据解析失败')
      setAside ??= { ...form.record }
      form.load(record)
    }
    viewedId.value = setAside && chosen
    state.locked = setAside !== undefined
  }

  async function load(): Promise<void> {
    try {
      const { setOptions: settings, signBookData, userInfo } = app
      const opened = await openVisit(kind, page.query, { settings, signBookData, userInfo })
      form.load(opened.record)
      id.value = opened.id
      isFirst = opened.isFirst
      state.editing = opened.id !== undefined
      if (opened.isConverted) {
        kind.afterConversion?.(form)
        proposeNextDate(form, undefined)
      }
    } catch (error) {
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof CannotOpenVisit ? error.message : translateError(error))
    }
    await readHistory()
    // What follows from the loaded values belongs to the record as it was opened.
    await nextTick()
    page.captureSnapshot()
    loading.value = false
  }

  /** Tells the doctor what is missing and shows the first place. */
  function isComplete(): boolean {
    const asked = NOT_VISITED.includes(String(form.record.visitEffect)) ? ASKED_WITHOUT_VISIT : undefined
    const messages = messagesOf(checkForm(form, kind.rules(form), asked))
    if (!messages.length && !certNumId()) messages.push('请先确认个人信息')
    if (!messages.length) return true
    $toast(messages.join('\n'))
    void scrollToError(root.value, '.wrong')
    return false
  }

  async function save(): Promise<boolean> {
    if (setAside) {
      $toast('正在查看历史随访，请先返回当前随访再保存')
      return false
    }
    if (!isComplete()) return false
    try {
      const saved = await saveVisit(kind, form, id.value)
      form.fill(saved.record)
      id.value = saved.id
      state.editing = true
      $toast(saved.isMerged ? '当日已有随访记录，已更新' : '保存成功')
    } catch (error) {
      console.error('保存随访失败', errorText(error))
      $toast(`保存失败:${translateError(error)}`)
      return false
    }
    await afterSave()
    return true
  }

  /** The visit is stored; nothing that fails here takes that back. */
  async function afterSave(): Promise<void> {
    try {
      kind.afterSave?.(form.record)
      if (isFirst) await openSpecialArchive(kind, form.record, app.userInfo)
      else touchSpecialArchive(kind, form.record)
    } catch (error) {
      console.error('更新专档失败', errorText(error))
    }
    await readHistory()
  }

  const page = useRecordPage({ record: () => setAside ?? form.record, save })

  async function saveAndStay(): Promise<void> {
    const saved = await page.saveFormData()
    if (saved && page.query.mode === 'family' && !navigationState.pendingSwitchAfterSave) await $goBack()
  }

  async function createArchive(): Promise<void> {
    if (!certNumId()) return $toast('请先确认个人信息')
    try {
      await openSpecialArchive(kind, form.record, app.userInfo)
      $toast('已生成专档')
    } catch (error) {
      console.error('生成专档失败', errorText(error))
      $toast('生成专档失败')
    }
  }

  const openKinds = kind.turnsInto.filter((other) => findPage(other.page))

  /** Hands the form to the page of another kind, which makes a visit of its own from it. */
  async function switchFormData(): Promise<void> {
    const waiting = platform.feedback.wait('加载中...')
    const archive = await readArchive(certNumId()).finally(waiting.close)
    if (!archive) return $toast('查找不到该居民信息')
    const offers = openKinds.filter(({ diseaseCode }) =>
      hasDisease(archive.basicInfoHistoryList, diseaseCode),
    )
    if (!offers.length) return $toast(kind.turnsIntoNothing)
    const chosen = offers[await platform.feedback.choose(offers.map(({ name }) => name))]
    if (!chosen) return
    const data = { ...form.record, type: String(kind.type) }
    await $goLevel2(chosen.page, certNumId(), 'redirectTo', { mode: 'info', type: 'switch', data })
  }

  const newVisit = () =>
    $goLevel2(kind.page, certNumId(), 'redirectTo', { mode: 'info', type: 'create', id: id.value })

  watch(
    () => form.record.followupClass,
    (value) => {
      if (app.setOptions.isAutoAddVisit && !setAside) renewNextDate(form, value)
    },
  )
  void load()

  return {
    form,
    root,
    loading,
    saving: page.saving,
    isEditing: computed(() => state.editing),
    isViewing: computed(() => state.locked),
    history,
    viewedId,
    viewHistory,
    save: saveAndStay,
    createArchive,
    newVisit,
    canSwitch: openKinds.length > 0,
    switchFormData,
  }
}
