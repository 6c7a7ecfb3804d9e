/** The page of one visit, whatever its kind: open, look back, save, and go on from there. */
import { computed, watch } from 'vue'
import { $toast } from '@/common/toast'
import { useRecordPage } from '@/forms/use-record-page'
import { navigationState } from '@/navigation/shared-state'
import { $goBack } from '@/navigation/shortcuts'
import { renewNextDate } from '../form/dates'
import type { VisitKind } from '../kind'
import { useNextSteps } from './use-next-steps'
import { useOpenVisit } from './use-open-visit'
import { useResidentChange } from './use-resident-change'
import { useSaving } from './use-saving'
import { useTabs } from './use-tabs'

export function useVisitPage(kind: VisitKind) {
  const visit = useOpenVisit(kind)
  const { form, open, history } = visit

  const isStillTheSame = useResidentChange({
    form,
    open,
    knownOf: kind.knownOf,
    async beginAgain(resident) {
      // What is being measured now is still the former resident's.
      form.state.residentSince = Date.now()
      await visit.begin({ type: 'beginAgain', ...resident }, page.captureSnapshot)
      $toast(`已换成${resident.residentName || resident.certNumId}的随访`)
    },
  })
  const { root, save } = useSaving(kind, visit, isStillTheSame)
  const { goBeside, beside, unload } = useTabs(kind, visit, () => page.captureSnapshot())
  const page = useRecordPage({
    record: history.written,
    resident: () => ({
      certNumId: String(form.record.certNumId ?? ''),
      type: open.value.id === undefined ? 'create' : 'edit',
    }),
    save,
    state: form.state,
    beside,
    unload,
  })

  async function saveAndGoOn(): Promise<void> {
    const saved = await page.saveFormData()
    const isDone = kind.unscheduled || page.query.mode === 'family'
    if (saved && isDone && !navigationState.pendingSwitchAfterSave) await $goBack()
  }

  watch(
    () => form.record.followupClass,
    (value) => {
      const isChosen = !form.state.locked && !page.saving.value
      if (isChosen && kind.plansByClass && form.settings().isAutoAddVisit) renewNextDate(form, value)
    },
  )
  void visit.begin(page.query, page.captureSnapshot)

  return {
    kind,
    form,
    root,
    open,
    history,
    query: page.query,
    loading: visit.loading,
    saving: page.saving,
    isEditing: computed(() => form.state.editing === true),
    save: saveAndGoOn,
    /** Answers whether the visit is stored, and stays on the page in any case. */
    saveFormData: page.saveFormData,
    goBeside,
    ...useNextSteps(kind, visit, page),
  }
}
