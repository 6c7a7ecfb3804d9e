/** The tabs beside an open visit. Unsaved changes stay there as drafts, and leaving the tabs asks about them. */
import { $toast } from '@/common/toast'
import { usePage } from '@/navigation/page'
import { $goLevel2 } from '@/navigation/shortcuts'
import type { UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { deleteDraft, deleteUnchangedDrafts, readUnsavedDrafts, storeDraft } from './draft'
import type { OpenedVisit } from './open-visit'
import type { useVisitHistory } from './use-visit-history'

interface VisitPageFunctions {
  /** Returns the visit as opened or last saved. While it is loading, there is nothing to store as a draft. */
  getOpenedVisit: () => OpenedVisit | undefined
  /** Marks the form as unchanged. */
  captureSnapshot: () => void
}

export function useVisitTabs(
  { name }: VisitKind,
  history: ReturnType<typeof useVisitHistory>,
  { getOpenedVisit, captureSnapshot }: VisitPageFunctions,
) {
  const { query } = usePage()
  let isSwitchingTab = false

  /** Stores this visit as a draft and opens another tab, by default for the same resident. */
  async function switchTab(address: string, resident = history.getEditedRecord()): Promise<void> {
    const openedVisit = getOpenedVisit()
    if (openedVisit) storeDraft(getVisitRecordKind(name), { open: openedVisit, ...history.getEditedValues() })
    captureSnapshot()
    isSwitchingTab = true
    const { residentName, certNumId } = resident
    const { mode } = query
    const params = { mode, type: 'create', certNumId, residentName }
    await $goLevel2(address, String(certNumId ?? ''), 'redirectTo', params)
    isSwitchingTab = false
  }

  const draftsGuard: UnsavedChangesGuard = {
    subject: () => readUnsavedDrafts()[0]?.title,
    hasUnsavedChanges: () => !isSwitchingTab && readUnsavedDrafts().length > 0,
    /** Opens the draft's own page, because only that can save it. */
    async save() {
      const [draft] = readUnsavedDrafts()
      if (!draft) return true
      await switchTab(draft.kind.page, draft)
      $toast(`${draft.title}还没有保存，请在这里保存`)
      return false
    },
    dropChanges() {
      const [draft] = readUnsavedDrafts()
      if (draft) deleteDraft(draft.kind, draft.certNumId)
    },
  }

  return {
    switchTab,
    draftsGuard,
    unload: () => !isSwitchingTab && deleteUnchangedDrafts(),
  }
}
