/** The page of one visit, whatever its kind: open, look back, save, and go on from there. */
import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { checkForm, messagesOf } from '@/forms/checks'
import { showFirstError } from '@/forms/show-first-error'
import { useForm } from '@/forms/use-form'
import { useRecordPage } from '@/forms/use-record-page'
import { navigationState } from '@/navigation/shared-state'
import { $goBack, $goLevel2 } from '@/navigation/shortcuts'
import type { PageQuery } from '@/platform'
import { useAppStore } from '@/store/app'
import { afterSave } from './after-save'
import { chooseOtherKind, openKinds } from './choose-other-kind'
import { proposeNextDate, renewNextDate } from './dates'
import type { VisitKind } from './kind'
import { openVisit } from './open-visit'
import { VisitRefusal } from './refusal'
import { hasTakenPlace } from './rules/every-visit'
import { type OpenVisit, saveVisit } from './save-visit'
import { openSpecialArchive } from './special-archive'
import { useResidentChange } from './use-resident-change'
import { useVisitHistory } from './use-visit-history'

/**
 * The keys that the check is limited to when no visit took place, since the rest of the form has
 * no answers then.
 */
const ASKED_WITHOUT_VISIT = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

/**
 * A refusal already carries a text for the doctor and is shown as it is; other errors are
 * translated first.
 */
const reasonOf = (error: unknown) =>
  error instanceof VisitRefusal ? error.message : `保存失败:${translateError(error)}`

/**
 * Starts opening the visit at once and returns before that is done, so the form begins locked and
 * loading stays true until begin has finished. The open visit holds the row ID and the values that
 * the next save compares with; begin and save both renew it through goOnWith.
 */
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
  // A shallowRef reacts only to a new object, so the value is replaced as a whole. Otherwise the
  // ID computed for the history would not follow.
  const open = shallowRef<OpenVisit>({ record: {} })
  let isFirst = false
  const history = useVisitHistory(
    kind,
    form,
    computed(() => open.value.id),
  )

  const certNumId = () => String(form.record.certNumId ?? '')

  // The record is copied, so that keys filled later don't change what counts as opened. saveVisit
  // compares the medicines in this copy with those in the form to find the removed ones.
  function goOnWith(id: number | undefined): void {
    open.value = { id, record: { ...form.record } }
    form.state.editing = id !== undefined
  }

  async function begin(query: PageQuery): Promise<void> {
    form.state.locked = true
    // Stays undefined if opening fails, so the blank form that is loaded instead counts as a new
    // visit.
    let id: number | undefined
    try {
      const { setOptions: settings, signBookData, userInfo } = app
      const opened = await openVisit(kind, query, { settings, signBookData, userInfo })
      id = opened.id
      form.load(opened.record)
      form.state.editing = id !== undefined
      isFirst = opened.isFirst
      if (opened.isConverted) {
        kind.afterConversion?.(form)
        proposeNextDate(form, undefined)
      }
    } catch (error) {
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof VisitRefusal ? error.message : translateError(error))
      // Whatever the form held before belongs to somebody else.
      const { residentName = '', certNumId = '' } = query
      form.load({ ...kind.blank, residentName, certNumId })
    }
    await history.read()
    // What follows from the loaded values belongs to the record as it was opened.
    await nextTick()
    goOnWith(id)
    page.captureSnapshot()
    // Unlocking comes after the copy and the snapshot. Input that waits for the lock to go, such
    // as a reading of the blood-pressure monitor, thus enters the form as a change to the opened
    // visit.
    form.state.locked = false
    loading.value = false
  }

  const settleWhoseVisit = useResidentChange({
    form,
    open,
    // Only the name and the ID number are carried over; begin loads the other values anew.
    async beginAgain() {
      const { residentName } = form.record
      await begin({ type: 'beginAgain', residentName, certNumId: certNumId() })
      $toast(`已换成${form.record.residentName || certNumId()}的随访`)
    },
  })

  /** Tells the doctor what is missing and shows the first place. */
  function isComplete(): boolean {
    const asked = hasTakenPlace(form.record) ? undefined : ASKED_WITHOUT_VISIT
    const messages = messagesOf(checkForm(form, kind.rules(form), asked))
    // A missing ID number gets this message only if the checks found nothing else to report.
    if (!messages.length && !certNumId()) messages.push('请先确认个人信息')
    if (!messages.length) return true
    $toast(messages.join('\n'))
    void showFirstError(root.value)
    return false
  }

  async function save(): Promise<boolean> {
    if (history.isViewing.value) {
      $toast('正在查看历史随访，请先返回当前随访再保存')
      return false
    }
    // Settling comes first because it can begin the form again for another resident, and the check
    // must see the values that are there afterwards.
    if (!(await settleWhoseVisit()) || !isComplete()) return false
    try {
      const saved = await saveVisit(kind, form, open.value)
      // Filled in before goOnWith copies the record. After a merge, this includes medicines from
      // the visit stored earlier that day, which the next save must know as seen to notice their
      // removal.
      form.fill(saved.given)
      goOnWith(saved.id)
      $toast(saved.isMerged ? '当日已有随访记录，已更新' : '保存成功')
    } catch (error) {
      console.error('保存随访失败', errorText(error))
      $toast(reasonOf(error))
      return false
    }
    // Stands outside the try because the visit is stored by now, and an error here must not be
    // reported as a failed save.
    await afterSave(kind, form.record, isFirst, app.userInfo)
    await history.read()
    return true
  }

  const page = useRecordPage({
    record: history.written,
    resident: () => ({ certNumId: certNumId(), type: open.value.id === undefined ? 'create' : 'edit' }),
    save,
  })

  // Goes back only after a successful save in family mode, and not while a switch is pending.
  async function saveAndStay(): Promise<void> {
    const saved = await page.saveFormData()
    if (saved && page.query.mode === 'family' && !navigationState.pendingSwitchAfterSave) await $goBack()
  }

  // Works from the form as it stands, saved or not, and requires only an ID number.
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
    // The record is read inside the callback, so the other page gets the values of the moment of
    // leaving. The type is set last and replaces one that the record may hold.
    page.leave(() => {
      const data = { ...form.record, type: String(kind.type) }
      void $goLevel2(chosen.page, certNumId(), 'redirectTo', { mode: 'info', type: 'switch', data })
    })
  }

  const newVisit = () =>
    page.leave(() => {
      const { id } = open.value
      void $goLevel2(kind.page, certNumId(), 'redirectTo', { mode: 'info', type: 'create', id })
    })

  watch(
    () => form.record.followupClass,
    (value) => {
      // While an earlier visit is being viewed, a change of the class must not move the next date.
      if (app.setOptions.isAutoAddVisit && !history.isViewing.value) renewNextDate(form, value)
    },
  )
  // Has to come after useRecordPage, because begin takes its snapshot through page.
  void begin(page.query)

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
