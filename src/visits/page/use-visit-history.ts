/** Looking back at a resident's earlier visits. What is being written waits aside meanwhile, and comes back as it was. */
import { computed, nextTick, type Ref, ref, shallowRef, watch } from 'vue'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import type { CarriedOverValues } from '@/forms/natures'
import type { Form } from '@/forms/types'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { findVisitById, type HistoryItem, readVisitDates, visitToForm } from '../stored-visits'

export function useVisitHistory(kind: VisitKind, form: Form, openId: Ref<number | undefined>) {
  const source = getVisitRecordKind(kind.name)
  const visits = shallowRef<HistoryItem[]>([])
  const viewedId = ref<number>()
  let setAside: CarriedOverValues | undefined
  /** Who looks up the right day has a slip to take back. */
  let replaced: Form['undoEntries'] = new Map()
  /** Counts what the doctor wants to see, so that an answer to something older is dropped. */
  let wanted = 0

  const certNumId = () => String(form.record.certNumId ?? '')
  const asItStands = (): CarriedOverValues => ({ record: { ...form.record }, origins: { ...form.origins } })

  async function read(): Promise<void> {
    const resident = certNumId()
    const found = await readVisitDates(source, resident).catch((error) => {
      console.warn('读取历史随访失败', errorText(error))
      return []
    })
    if (resident === certNumId()) visits.value = found
  }

  async function returnToOpenVisit(): Promise<void> {
    if (!setAside) return
    form.load(setAside.record, setAside.origins)
    for (const [rule, former] of replaced) form.undoEntries.set(rule, former)
    // Whatever watches the record runs now, while the form still counts as locked.
    await nextTick()
    setAside = undefined
    viewedId.value = undefined
    form.state.locked = false
  }

  /** Without an id, or with that of the open visit, the doctor returns to what was being written. */
  async function view(id?: number): Promise<void> {
    const asked = ++wanted
    if (id === undefined || id === openId.value) return returnToOpenVisit()
    const resident = certNumId()
    const visit = await findVisitById(source, id).catch(() => undefined)
    if (asked !== wanted || resident !== certNumId()) return
    const record = visit && visitToForm(kind, visit)
    if (!record) return $toast('数据解析失败')
    if (!setAside) replaced = new Map(form.undoEntries)
    setAside ??= asItStands()
    form.load(record)
    viewedId.value = id
    form.state.locked = true
  }

  watch(certNumId, () => !form.state.locked && read())

  return {
    visits,
    viewedId,
    isViewing: computed(() => viewedId.value !== undefined),
    view,
    read,
    /** The record that is being written, whatever the form shows. */
    written: () => setAside?.record ?? form.record,
    /** The same with where its values come from, as it stands now. */
    draft: () => setAside ?? asItStands(),
  }
}
