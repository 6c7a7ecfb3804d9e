/** Shows earlier visits in the form of the open one, and restores its unsaved values afterwards. */
import { computed, nextTick, type Ref, ref, shallowRef, watch } from 'vue'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import type { CarriedOverValues } from '@/forms/carry-over'
import type { Form } from '@/forms/types'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { findVisitById, readVisitOptions, type VisitOption, visitToForm } from '../stored-visits'

export function useVisitHistory(kind: VisitKind, form: Form, rowId: Ref<number | undefined>) {
  const recordKind = getVisitRecordKind(kind.name)
  const visits = shallowRef<VisitOption[]>([])
  const viewedId = ref<number>()
  /** The values of the open visit while the form shows an earlier one. */
  let editedVisit: CarriedOverValues | undefined
  /** Lets the doctor still undo typos in the edited visit after viewing another one. */
  let savedUndoEntries: Form['undoEntries'] = new Map()
  /** Counts the requests, so that the result of an older one is dropped. */
  let latestRequestNumber = 0

  const getCertNumId = () => String(form.record.certNumId ?? '')
  const copyFormValues = (): CarriedOverValues => ({
    record: { ...form.record },
    origins: { ...form.origins },
  })

  async function loadVisitDates(): Promise<void> {
    const idNumber = getCertNumId()
    const visitOptions = await readVisitOptions(recordKind, idNumber).catch((error) => {
      console.warn('读取历史随访失败', errorText(error))
      return []
    })
    if (idNumber === getCertNumId()) visits.value = visitOptions
  }

  async function returnToOpenVisit(): Promise<void> {
    if (!editedVisit) return
    form.load(editedVisit.record, editedVisit.origins)
    for (const [handler, undoEntry] of savedUndoEntries) form.undoEntries.set(handler, undoEntry)
    // Watchers of the record run now, while the form is still locked.
    await nextTick()
    editedVisit = undefined
    viewedId.value = undefined
    form.state.locked = false
  }

  /** Shows an earlier visit. Returns to the edited one if `id` is undefined or belongs to it. */
  async function viewVisit(id?: number): Promise<void> {
    const requestNumber = ++latestRequestNumber
    if (id === undefined || id === rowId.value) return returnToOpenVisit()
    const idNumber = getCertNumId()
    const visit = await findVisitById(recordKind, id).catch(() => undefined)
    if (requestNumber !== latestRequestNumber || idNumber !== getCertNumId()) return
    const record = visit && visitToForm(kind, visit)
    if (!record) return $toast('数据解析失败')
    if (!editedVisit) savedUndoEntries = new Map(form.undoEntries)
    editedVisit ??= copyFormValues()
    form.load(record)
    viewedId.value = id
    form.state.locked = true
  }

  watch(getCertNumId, () => !form.state.locked && loadVisitDates())

  return {
    visits,
    viewedId,
    isViewing: computed(() => viewedId.value !== undefined),
    view: viewVisit,
    loadVisitDates,
    /** The record being edited, even while the form shows an earlier visit. */
    getEditedRecord: () => editedVisit?.record ?? form.record,
    /** The record being edited, with the origins of its values. */
    getEditedValues: () => editedVisit ?? copyFormValues(),
  }
}
