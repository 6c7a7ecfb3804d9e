/** The page of one visit, whatever its kind: open, look back, save, and go on from there. */
import { computed, nextTick, ref, watch } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { checkForm, messagesOf } from '@/forms/checks'
import { showFirstError } from '@/forms/show-first-error'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { useRecordPage } from '@/forms/use-record-page'
import { navigationState } from '@/navigation/shared-state'
import { $goBack, $goLevel2 } from '@/navigation/shortcuts'
import { useAppStore } from '@/store/app'
import { chooseOtherKind, openKinds } from './choose-other-kind'
import { proposeNextDate, renewNextDate } from './dates'
import type { VisitKind } from './kind'
import { CannotOpenVisit, openVisit } from './open-visit'
import { hasTakenPlace } from './rules/every-visit'
import { saveVisit } from './save-visit'
import { openSpecialArchive, touchSpecialArchive } from './special-archive'
import { useVisitHistory } from './use-visit-history'
import { askWhoseVisit } from './whose-visit'

const ASKED_WITHOUT_VISIT = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

export function useVisitPage(kind: VisitKind) {
  const app = useAppStore()
  const form = useForm({
    table: kind.form,
    record: kind.blank,
    settings: () => app.setOptions,
    // Until its record is there.
    state: { locked: true },
  })
  const root = ref<HTMLElement>()
  const loading = ref(true)
  const id = ref<number>()
  const history = useVisitHistory(kind, form, id)
  /** As the row with this id holds it. */
  let stored: FormRecord = {}
  let isFirst = false

  const certNumId = () => String(form.record.certNumId ?? '')

  function goOnWith(row: number | undefined): void {
    id.value = row
    stored = { ...form.record }
    form.state.editing = row !== undefined
  }

  async function load(): Promise<void> {
    try {
      const { setOptions: settings, signBookData, userInfo } = app
      const opened = await openVisit(kind, page.query, { settings, signBookData, userInfo })
      form.load(opened.record)
      goOnWith(opened.id)
      isFirst = opened.isFirst
      if (opened.isConverted) {
        kind.afterConversion?.(form)
        proposeNextDate(form, undefined)
      }
    } catch (error) {
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof CannotOpenVisit ? error.message : translateError(error))
    }
    await history.read()
    // What follows from the loaded values belongs to the record as it was opened.
    await nextTick()
    page.captureSnapshot()
    form.state.locked = false
    loading.value = false
  }

  /** Tells the doctor what is missing and shows the first place. */
  function isComplete(): boolean {
    const asked = hasTakenPlace(form.record) ? undefined : ASKED_WITHOUT_VISIT
    const messages = messagesOf(checkForm(form, kind.rules(form), asked))
    if (!messages.length && !certNumId()) messages.push('请先确认个人信息')
    if (!messages.length) return true
    $toast(messages.join('\n'))
    void showFirstError(root.value)
    return false
  }

  /**
   * The page stays open after a save, and the next resident's name may be put in the place of the last one's. That
   * must not cost the last one the visit. Answers whether the doctor wants to save.
   */
  async function settleWhoseVisit(): Promise<boolean> {
    if (id.value === undefined || !stored.certNumId || certNumId() === stored.certNumId) return true
    const answer = await askWhoseVisit(stored, form.record)
    if (answer !== 'new') return answer === 'same'
    for (const picture of ['photo', kind.signature]) {
      if (form.record[picture] === stored[picture]) form.fill({ [picture]: '' })
    }
    id.value = undefined
    isFirst = !history.visits.value.length
    return true
  }

  async function save(): Promise<boolean> {
    if (history.isViewing.value) {
      $toast('正在查看历史随访，请先返回当前随访再保存')
      return false
    }
    if (!isComplete() || !(await settleWhoseVisit())) return false
    try {
      const saved = await saveVisit(kind, form, id.value)
      form.fill(saved.given)
      goOnWith(saved.id)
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
    const steps = [
      () => kind.afterSave?.(form.record),
      () =>
        isFirst
          ? openSpecialArchive(kind, form.record, app.userInfo)
          : touchSpecialArchive(kind, form.record),
      history.read,
    ]
    for (const step of steps) {
      try {
        await step()
      } catch (error) {
        console.error('随访已保存，后续更新失败', errorText(error))
      }
    }
  }

  const page = useRecordPage({
    record: history.written,
    resident: () => ({ certNumId: certNumId(), type: id.value === undefined ? 'create' : 'edit' }),
    save,
  })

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

  /** Hands the form to the page of another kind, which makes a visit of its own from it. */
  async function switchFormData(): Promise<void> {
    const chosen = await chooseOtherKind(kind, certNumId(), kind.turnsIntoNothing)
    if (!chosen) return
    page.leave(() => {
      const data = { ...form.record, type: String(kind.type) }
      void $goLevel2(chosen.page, certNumId(), 'redirectTo', { mode: 'info', type: 'switch', data })
    })
  }

  const newVisit = () =>
    page.leave(() => {
      void $goLevel2(kind.page, certNumId(), 'redirectTo', { mode: 'info', type: 'create', id: id.value })
    })

  watch(
    () => form.record.followupClass,
    (value) => {
      if (app.setOptions.isAutoAddVisit && !history.isViewing.value) renewNextDate(form, value)
    },
  )
  void load()

  return {
    kind,
    form,
    root,
    loading,
    saving: page.saving,
    isEditing: computed(() => form.state.editing === true),
    history,
    save: saveAndStay,
    createArchive,
    newVisit,
    canSwitch: openKinds(kind).length > 0,
    switchFormData,
  }
}
