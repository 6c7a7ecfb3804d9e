/** The visit that stands in the form, from its opening on. */
import { computed, nextTick, ref, shallowRef } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { useForm } from '@/forms/use-form'
import type { PageQuery } from '@/platform'
import { useAppStore } from '@/store/app'
import { proposeNextDate, renewNextDate } from '../form/dates'
import { type VisitKind, visitSource } from '../kind'
import { takeDraft } from './draft'
import { type OpenedVisit, openVisit } from './open-visit'
import { VisitRefusal } from './refusal'
import type { OpenVisit } from './save-visit'
import { useVisitHistory } from './use-visit-history'

export function useOpenVisit(kind: VisitKind) {
  const app = useAppStore()
  const form = useForm({
    table: kind.form,
    record: kind.blank,
    settings: () => app.setOptions,
    // Until its record is there.
    state: { ...kind.state, locked: true },
  })
  const loading = ref(true)
  const open = shallowRef<OpenVisit>({ isFirst: false, record: {}, origins: {} })
  const history = useVisitHistory(
    kind,
    form,
    computed(() => open.value.id),
  )

  /** After the form was filled from the row with this id, or stored there. */
  function goOnWith({ id, isFirst }: Pick<OpenVisit, 'id' | 'isFirst'>): void {
    open.value = { id, isFirst, record: { ...form.record }, origins: { ...form.origins } }
    form.state.editing = id !== undefined
  }

  async function read(query: PageQuery): Promise<OpenedVisit> {
    try {
      const { setOptions: settings, signBookData, userInfo } = app
      return await openVisit(kind, query, { settings, signBookData, userInfo })
    } catch (error) {
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof VisitRefusal ? error.message : translateError(error))
      // Whatever the form held before belongs to somebody else.
      const { residentName = '', certNumId = '' } = query
      return { record: { ...kind.blank, residentName, certNumId }, isFirst: false }
    }
  }

  /** Puts the visit that the page is asked for into the form. Nothing can be changed until `loaded` has run. */
  async function begin(query: PageQuery, loaded: () => void): Promise<void> {
    form.state.locked = true
    const draft = await takeDraft(visitSource(kind.name), query)
    const opened: OpenedVisit = draft?.open ?? (await read(query))
    form.load(opened.record, opened.origins)
    form.state.editing = opened.id !== undefined
    if (opened.isConverted) kind.afterConversion?.(form)
    // A stored visit keeps its next date; that of a new one can depend on its class.
    const isPlanned = opened.id === undefined && kind.plansByClass && form.settings().isAutoAddVisit
    const renew = kind.plansByClass ? renewNextDate : proposeNextDate
    if (opened.isConverted || isPlanned) renew(form, undefined)
    await history.read()
    // What follows from the loaded values belongs to the record as it was opened.
    await nextTick()
    goOnWith(opened)
    loaded()
    if (draft) {
      // Over the visit as it was opened, so that it counts as changed.
      form.load(draft.record, draft.origins)
      await nextTick()
    }
    form.state.locked = false
    loading.value = false
  }

  return { form, loading, open, history, begin, goOnWith }
}
