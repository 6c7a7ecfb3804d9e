/**
 * The common parts of all pages that edit a record: they show the resident in the header, warn about unsaved changes,
 * allow one save at a time, and save the record when the doctor switches to another one.
 */
import { ref, watch } from 'vue'
import { formSnapshotGuard } from '@/common/change-signature'
import { withLoadingMask } from '@/common/loading-mask'
import { detailBackPressHadle } from '@/navigation/detail-back'
import { setShownResident } from '@/navigation/open-record'
import { isTopPage, usePage } from '@/navigation/page'
import { confirmLeaving, guardUnsavedChanges, type UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import { providePendingInputs } from '@/widgets/pending-inputs'
import type { FormState } from './types'

interface RecordPageOptions {
  /** Returns the values that the doctor can change. */
  record: () => unknown
  /** Returns the resident of the open record. Once the record is loaded, the header shows this resident. */
  resident?: () => Parameters<typeof setShownResident>[1]
  /** Stores the record. Returns false if that isn't possible, after telling the doctor why. */
  save: () => Promise<boolean>
  /** The form's state, which tells fields and conditions whether the record is being saved. */
  state?: FormState
  /** Guards the unsaved changes on the page's other tabs. */
  otherTabsGuard?: UnsavedChangesGuard
  unload?: () => void
}

export function useRecordPage({
  record,
  resident,
  save,
  state = {},
  otherTabsGuard,
  unload,
}: RecordPageOptions) {
  const snapshotGuard = formSnapshotGuard(record)
  const isRecordLoaded = ref(false)
  const saving = ref(false)
  const settlePendingInputs = providePendingInputs()
  let lastSave = Promise.resolve(false)

  async function runSave(): Promise<boolean> {
    saving.value = true
    state.saving = true
    try {
      const isSaved = (await settlePendingInputs()) && (await save())
      if (isSaved) {
        state.saved = true
        snapshotGuard.refreshSnapshot()
        platform.events.emit('refresh', { refresh: true, saved: resident?.().certNumId })
      }
      return isSaved
    } finally {
      saving.value = false
      state.saving = false
    }
  }

  /** Returns whether the record was saved. Until then, the loading mask keeps the doctor on the page. */
  async function saveFormData(): Promise<boolean> {
    if (saving.value) return false
    lastSave = withLoadingMask('正在保存…', runSave)
    return lastSave
  }

  /** Waits for a running save instead of starting another one. */
  const saveBeforeLeaving = () => (saving.value ? lastSave : saveFormData())

  const formGuard: UnsavedChangesGuard = {
    hasUnsavedChanges: snapshotGuard.hasUnsavedChanges,
    save: saveBeforeLeaving,
    dropChanges: snapshotGuard.captureSnapshot,
  }
  /** Returns the guard of the other tabs if only they have unsaved changes, otherwise that of the form. */
  const getActiveGuard = () =>
    otherTabsGuard?.hasUnsavedChanges() && !saving.value && !formGuard.hasUnsavedChanges()
      ? otherTabsGuard
      : formGuard

  /** Saves the record because the doctor switches to another one. Unchanged pages below the top page do nothing. */
  async function saveBeforeRecordSwitch(): Promise<void> {
    if (!isTopPage(page) && !snapshotGuard.hasUnsavedChanges()) return
    const saveReply = { page: page.key, saved: false }
    try {
      saveReply.saved = await getActiveGuard().save()
    } finally {
      platform.events.emit('app:savedCurrentForm', saveReply)
    }
  }

  /** Asks about unsaved changes, then runs `openOtherPage`, which opens another page instead of this one. */
  async function confirmAndLeave(openOtherPage: () => void): Promise<void> {
    if (await confirmLeaving(1)) openOtherPage()
  }

  const page = usePage({
    backPress: detailBackPressHadle,
    unload() {
      stopListening()
      stopGuarding()
      unload?.()
    },
  })
  const stopListening = platform.events.on('app:saveCurrentForm', () => void saveBeforeRecordSwitch())
  const stopGuarding = guardUnsavedChanges(page, {
    subject: () => getActiveGuard().subject?.(),
    hasUnsavedChanges: () => getActiveGuard().hasUnsavedChanges(),
    save: () => getActiveGuard().save(),
    dropChanges: () => getActiveGuard().dropChanges(),
  })
  watch(
    () => (isRecordLoaded.value ? resident?.() : undefined),
    (shownResident) => shownResident && setShownResident(page, shownResident),
  )

  return {
    query: page.query,
    saving,
    hasUnsavedChanges: snapshotGuard.hasUnsavedChanges,
    saveFormData,
    /** Call this when the record was loaded or saved. Later changes count as unsaved. */
    captureSnapshot() {
      snapshotGuard.captureSnapshot()
      isRecordLoaded.value = true
    },
    leave: confirmAndLeave,
    /** Completes inputs whose text is still being looked up. `saveFormData` does this itself. */
    settlePendingInputs,
  }
}
