/**
 * What every page that edits a record has in common: it says whose record it shows, knows whether something changed
 * since it was loaded or saved, lets nobody leave without deciding about that, saves once at a time, and saves
 * itself when the doctor moves on to another record.
 */
import { ref, watch } from 'vue'
import { formSnapshotGuard } from '@/common/change-signature'
import { withLoadingMask } from '@/common/waiting'
import { detailBackPressHadle } from '@/navigation/detail-back'
import { setShownResident } from '@/navigation/open-record'
import { isTopPage, usePage } from '@/navigation/page'
import { confirmLeaving, guardUnsavedChanges, type UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import { providePendingInputs } from '@/widgets/unsettled'
import type { FormState } from './types'

interface RecordPage {
  /** What the doctor can change. */
  record: () => unknown
  /** Whose record it is by now. Asked once the record is there, and followed from then on. */
  resident?: () => Parameters<typeof setShownResident>[1]
  /** Answers true once the record is stored; otherwise it has told the doctor what keeps it from that. */
  save: () => Promise<boolean>
  /** Of the form, where something in it depends on whether it is saved. */
  state?: FormState
  /** What was begun on tabs beside this page, and is left together with it. */
  otherTabsGuard?: UnsavedChangesGuard
  unload?: () => void
}

export function useRecordPage({ record, resident, save, state = {}, otherTabsGuard, unload }: RecordPage) {
  const snapshot = formSnapshotGuard(record)
  const isLoaded = ref(false)
  const saving = ref(false)
  const settlePendingInputs = providePendingInputs()
  let latestSave = Promise.resolve(false)

  async function store(): Promise<boolean> {
    saving.value = true
    state.saving = true
    try {
      const saved = (await settlePendingInputs()) && (await save())
      if (saved) {
        state.saved = true
        snapshot.refreshSnapshot()
        platform.events.emit('refresh', { refresh: true, saved: resident?.().certNumId })
      }
      return saved
    } finally {
      saving.value = false
      state.saving = false
    }
  }

  /** Answers whether the record is stored. Nobody leaves the page meanwhile: what follows a save would find another one. */
  async function saveFormData(): Promise<boolean> {
    if (saving.value) return false
    latestSave = withLoadingMask('正在保存…', store)
    return latestSave
  }

  /** For whoever waits to leave: a save that is under way counts. */
  const saveBeforeLeaving = () => (saving.value ? latestSave : saveFormData())

  const own: UnsavedChangesGuard = {
    hasUnsavedChanges: snapshot.hasUnsavedChanges,
    save: saveBeforeLeaving,
    dropChanges: snapshot.captureSnapshot,
  }
  /** The page comes first, then what waits beside it. */
  const guard = () =>
    otherTabsGuard?.hasUnsavedChanges() && !saving.value && !own.hasUnsavedChanges() ? otherTabsGuard : own

  /** A changed record that is open below the one that is left saves itself, too. */
  async function saveForSwitch(): Promise<void> {
    if (!isTopPage(page) && !snapshot.hasUnsavedChanges()) return
    const answer = { page: page.key, saved: false }
    try {
      answer.saved = await guard().save()
    } finally {
      platform.events.emit('app:savedCurrentForm', answer)
    }
  }

  /** Goes to a page that takes the place of this one. */
  async function leave(exit: () => void): Promise<void> {
    if (await confirmLeaving(1)) exit()
  }

  const page = usePage({
    backPress: detailBackPressHadle,
    unload() {
      stopListening()
      stopGuarding()
      unload?.()
    },
  })
  const stopListening = platform.events.on('app:saveCurrentForm', () => void saveForSwitch())
  const stopGuarding = guardUnsavedChanges(page, {
    subject: () => guard().subject?.(),
    hasUnsavedChanges: () => guard().hasUnsavedChanges(),
    save: () => guard().save(),
    dropChanges: () => guard().dropChanges(),
  })
  watch(
    () => (isLoaded.value ? resident?.() : undefined),
    (shown) => shown && setShownResident(page, shown),
  )

  return {
    query: page.query,
    saving,
    hasUnsavedChanges: snapshot.hasUnsavedChanges,
    saveFormData,
    /** Once the record is loaded. */
    captureSnapshot() {
      snapshot.captureSnapshot()
      state.saved = false
      isLoaded.value = true
    },
    leave,
    /** For whoever stores the record in another way, as a save does it first. */
    settlePendingInputs,
  }
}
