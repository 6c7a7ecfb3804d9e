/** The tabs beside an open visit. What is written on one of them waits there, and isn't left behind unnoticed. */
import { $toast } from '@/common/toast'
import { usePage } from '@/navigation/page'
import { $goLevel2 } from '@/navigation/shortcuts'
import type { UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { deleteDraft, deleteUnchangedDrafts, readUnsavedDrafts, storeDraft } from './draft'
import type { OpenedVisit } from './open-visit'
import type { useVisitHistory } from './use-visit-history'

interface OpenPage {
  /** The visit as it was opened or last saved. Before it is there, its draft still waits. */
  open: () => OpenedVisit | undefined
  /** The page itself has nothing to lose from then on. */
  captureSnapshot: () => void
}

export function useTabs(
  { name }: VisitKind,
  history: ReturnType<typeof useVisitHistory>,
  { open, captureSnapshot }: OpenPage,
) {
  const { query } = usePage()
  let isOnItsWay = false

  /** For the same resident, unless another one is given. */
  async function goBeside(address: string, resident = history.written()): Promise<void> {
    const visit = open()
    if (visit) storeDraft(getVisitRecordKind(name), { open: visit, ...history.draft() })
    captureSnapshot()
    isOnItsWay = true
    const { residentName, certNumId } = resident
    const { mode } = query
    const params = { mode, type: 'create', certNumId, residentName }
    await $goLevel2(address, String(certNumId ?? ''), 'redirectTo', params)
    isOnItsWay = false
  }

  const beside: UnsavedChangesGuard = {
    subject: () => readUnsavedDrafts()[0]?.title,
    hasUnsavedChanges: () => !isOnItsWay && readUnsavedDrafts().length > 0,
    /** Only its own page can save it. */
    async save() {
      const [draft] = readUnsavedDrafts()
      if (!draft) return true
      await goBeside(draft.kind.page, draft)
      $toast(`${draft.title}还没有保存，请在这里保存`)
      return false
    },
    dropChanges() {
      const [draft] = readUnsavedDrafts()
      if (draft) deleteDraft(draft.kind, draft.certNumId)
    },
  }

  return {
    goBeside,
    beside,
    unload: () => !isOnItsWay && deleteUnchangedDrafts(),
  }
}
