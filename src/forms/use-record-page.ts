/**
 * What every page that edits a record has in common: it knows whether something changed since it was loaded or
 * saved, asks before that is lost, saves once at a time, and saves itself when the doctor moves on to another record.
 */
import { ref } from 'vue'
import { formSnapshotGuard } from '@/common/change-signature'
import { detailBackPressHadle } from '@/navigation/detail-back'
import { usePage } from '@/navigation/page'
import { type ExitRequest, navigationState } from '@/navigation/shared-state'
import { $goBack } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { askUnsavedChanges } from '@/widgets/choices'

interface RecordPage {
  /** What the doctor can change. */
  record: () => unknown
  /** Answers true once the record is stored; otherwise it has told the doctor what keeps it from that. */
  save: () => Promise<boolean>
  unload?: () => void
}

export function useRecordPage({ record, save, unload }: RecordPage) {
  const snapshot = formSnapshotGuard(record)
  const { hasUnsavedChanges } = snapshot
  const saving = ref(false)

  /** Answers whether the record is stored. A second tap while it saves does nothing. */
  async function saveFormData(): Promise<boolean> {
    if (saving.value) return false
    saving.value = true
    try {
      const saved = await save()
      if (saved) {
        snapshot.refreshSnapshot()
        platform.events.emit('refresh', { refresh: true })
      }
      return saved
    } finally {
      saving.value = false
    }
  }

  /** A record that is open below the one that is left saves itself too. */
  async function saveForSwitch(): Promise<void> {
    platform.events.emit('app:savedCurrentForm', { page: page.key, saved: await saveFormData() })
  }

  async function askBeforeExit(exit: () => void): Promise<void> {
    const answer = await askUnsavedChanges()
    if (answer === 'cancel' || (answer === 'primary' && !(await saveFormData()))) return
    exit()
  }

  /** The way to another of the resident's records has a question of its own. */
  function interceptUnsavedChangesExit({ kind, exit = () => void $goBack() }: ExitRequest): boolean {
    const switchesRecord = kind === 'navbar-menu' && useAppStore().certNum !== ''
    if (switchesRecord || !snapshot.hasUnsavedChanges()) return false
    void askBeforeExit(exit)
    return true
  }

  /** Goes to a page that takes the place of this one. */
  function leave(exit: () => void): void {
    if (!interceptUnsavedChangesExit({ kind: 'back', exit })) exit()
  }

  const page = usePage({
    backPress: detailBackPressHadle,
    // Each time, because a record page that was open above this one has taken these places.
    show() {
      navigationState.switchMenuGuardPage = { key: page.key, hasUnsavedChanges }
      navigationState.unsavedChangesExitGuardPage = { key: page.key, interceptUnsavedChangesExit }
    },
    unload() {
      stopListening()
      if (navigationState.switchMenuGuardPage?.key === page.key)
        navigationState.switchMenuGuardPage = undefined
      if (navigationState.unsavedChangesExitGuardPage?.key === page.key) {
        navigationState.unsavedChangesExitGuardPage = undefined
      }
      unload?.()
    },
  })
  const stopListening = platform.events.on('app:saveCurrentForm', () => void saveForSwitch())

  return {
    query: page.query,
    saving,
    saveFormData,
    captureSnapshot: snapshot.captureSnapshot,
    leave,
  }
}
