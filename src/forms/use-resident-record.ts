/**
 * The page of a record about one resident. It combines `useRecordPage`, `useOpenRecord` and `useResidentChange`:
 * - Opening: `open` → `showRecord` → `onLoaded` → `setBaseline` → `onReady`. After the device has closed the
 *   application, `restoreInterruptedRecord` opens the unsaved form, and `onRestored` runs instead of `onReady`.
 * - Returning from another page: `reloadStoredRecord` reads the stored record again → `onShownAgain`.
 * - Changing the resident: `confirmResident` checks whose record it is → the values stay, or `openFor` → `showRecord`.
 * - Changing other values: their field handlers run, and `autosave` stores the unsaved form every 20 seconds.
 * - Saving: `saveFormData` → `settleInputs` → `validateAndShowErrors` → `confirm` → `save` → `setBaseline` →
 *   `onSaved`.
 * - Leaving: `confirmLeaving` asks about unsaved changes → `saveFormData` or `dropChanges` → `unload`.
 */
import { ref } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { usePage } from '@/navigation/page'
import { findChangedPopups, type UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import type { RecordEdit, SavedRecord } from '@/records/store-record'
import { UserFacingError } from '@/records/user-facing-errors'
import { getChanges } from '@/records/versions'
import { reopenPopups } from '@/widgets/popup-guard'
import type { CarriedOverValues } from './carry-over'
import { getFailureMessages, type ValidationFailure, type ValidationRules, validateForm } from './checks'
import { omitInapplicableValues } from './conditions'
import {
  deleteInterruptedForm,
  type InterruptedForm,
  startAutosave,
  type UnsavedForm,
} from './interrupted-forms'
import { showFirstError } from './show-first-error'
import { type Form, type FormRecord, findField, type Origins } from './types'
import { type Baseline, type OpenedRecord, type RecordOpeningOptions, useOpenRecord } from './use-open-record'
import { useRecordPage } from './use-record-page'

/** After a save has opened another record, a further tap on save within this time is part of a double tap. */
const DOUBLE_TAP_GUARD_MS = 1_000

export interface FormEdit extends RecordEdit {
  /** The origins of the values when the record was opened. */
  origins: Origins
}

interface SavingOptions {
  /** Runs before the validation. Returns false to cancel the save. */
  prepareSave?: () => Promise<boolean> | boolean
  rules?: (form: Form) => ValidationRules
  /** Shows the validation errors. By default, they are shown in a toast. */
  showFailures?: (failures: readonly ValidationFailure[]) => Promise<void>
  /** Asks the doctor about doubtful values after a successful validation. Returns false to cancel the save. */
  confirm?: () => Promise<boolean>
  save: (edit: FormEdit) => Promise<SavedRecord> | SavedRecord
  /**
   * Runs further steps after a save, such as creating visits. Returns messages about the done and failed steps. The
   * record stays saved if a step fails.
   */
  onSaved?: (record: FormRecord) => Promise<{ done: string[]; failed: string[] } | undefined>
  tabs?: readonly string[]
  /** Returns the values of the open record, for forms that can also show another one, such as an earlier visit. */
  getCurrentValues?: () => CarriedOverValues
  /** Guards the unsaved changes on the page's other tabs. */
  otherTabsGuard?: UnsavedChangesGuard
  unload?: () => void
}

/** Options for a save that another step needs, before the doctor has finished the record. */
interface InterimSaveOptions {
  /** The keys to validate. By default, the whole form is validated. */
  keys?: readonly string[]
  /** Replaces the toast "保存成功". An empty text shows no toast. */
  successMessage?: string
}

export function useResidentRecord<Opened extends OpenedRecord>({
  prepareSave,
  rules,
  showFailures,
  confirm,
  save,
  onSaved,
  tabs = [],
  getCurrentValues = () => openingOptions.form,
  otherTabsGuard,
  unload,
  ...openingOptions
}: RecordOpeningOptions<Opened> & SavingOptions) {
  const { form, name } = openingOptions
  /** The scrolling element with the form. */
  const scrollContainer = ref<HTMLElement>()
  const selectedTab = ref(tabs[0] ?? '')
  const recordPage = useRecordPage({
    record: getRecordToSave,
    resident: () => openRecordState.resident(),
    save: () => queueSave(),
    state: form.state,
    otherTabsGuard,
    unload,
  })
  const openRecordState = useOpenRecord(
    openingOptions,
    recordPage.captureSnapshot,
    () => autosave.store(),
    onRestored,
  )

  /**
   * Returns the record without values that another answer makes inapplicable. In a stored record, such values stay if
   * nothing was changed there.
   */
  function getRecordToSave(): FormRecord {
    const { id, shown = {} } = openRecordState.baseline.value ?? {}
    return omitInapplicableValues(form, id === undefined ? {} : shown, getCurrentValues().record)
  }

  const readChangedPopupContents = () =>
    Object.fromEntries(findChangedPopups(page).map(({ name, read }) => [name, read()]))

  function captureUnsavedForm(
    popups: UnsavedForm['popups'] = readChangedPopupContents(),
  ): UnsavedForm | undefined {
    const hasChanges = recordPage.hasUnsavedChanges() || Object.keys(popups).length > 0
    const unsavedRecord = hasChanges ? openRecordState.captureUnsavedRecord(getCurrentValues()) : undefined
    return unsavedRecord && { ...unsavedRecord, tab: selectedTab.value, popups }
  }
  const autosave = startAutosave(captureUnsavedForm, () => form.state.locked === true)
  const page = usePage({ unload: autosave.stop })

  function onRestored(interruptedForm: InterruptedForm): void {
    selectedTab.value = interruptedForm.tab
    reopenPopups(page, interruptedForm.popups)
    // Passes the popups' content, because it can't be read before they are open.
    autosave.store(captureUnsavedForm(interruptedForm.popups))
    deleteInterruptedForm(interruptedForm)
  }

  /** Returns whether the form is valid. If not, shows the errors, and the tab with the first of them. */
  function validateAndShowErrors(keys?: readonly string[]): boolean {
    const failures = rules ? validateForm(form, rules(form), keys) : []
    if (!failures[0]) return true
    const failedTab = findField(form.definition, failures[0].key)?.card.tab
    if (failedTab !== undefined && tabs.includes(failedTab)) selectedTab.value = failedTab
    void showErrors(failures)
    return false
  }

  async function showErrors(failures: readonly ValidationFailure[]): Promise<void> {
    if (showFailures) await showFailures(failures)
    else $toast(getFailureMessages(failures).join('\n'))
    await showFirstError(scrollContainer.value)
  }

  /**
   * Completes inputs whose text is still being looked up, and checks whether the record belongs to the entered resident.
   * Returns false if the record can't be saved now.
   */
  const settleInputs = async (): Promise<boolean> =>
    (await recordPage.settlePendingInputs()) &&
    (!prepareSave || (await prepareSave())) &&
    openRecordState.confirmResident()

  async function validateAndSave({ keys, successMessage }: InterimSaveOptions): Promise<boolean> {
    if (!openRecordState.baseline.value || !(await settleInputs())) return false
    if (!validateAndShowErrors(keys) || (confirm && !(await confirm()))) return false
    const recordToSave = getRecordToSave()
    let message: string
    try {
      const {
        id,
        record,
        read,
        told: saveMessage,
      } = await save({ ...openRecordState.baseline.value!, now: recordToSave })
      message = successMessage ?? saveMessage ?? '保存成功'
      // Values that were typed during the save are still unsaved.
      const changesDuringSave = getChanges(recordToSave, getRecordToSave())
      const latestEntries = Object.entries({ ...record, ...changesDuringSave })
      form.fill(Object.fromEntries(latestEntries.filter(([key, value]) => form.record[key] !== value)))
      openRecordState.setBaseline({ id, read, shown: { ...recordToSave, ...record } })
      if (Object.keys(changesDuringSave).length) autosave.store()
      else {
        recordPage.captureSnapshot()
        autosave.clear()
      }
    } catch (error) {
      console.error(`保存${name}失败`, errorText(error))
      $toast(error instanceof UserFacingError ? error.message : `保存失败:${translateError(error)}`)
      return false
    }
    const { done, failed } = (await onSaved?.(form.record)) ?? { done: [], failed: [] }
    const messages = [...done, ...failed, failed.length ? `${name}已保存` : message].filter(Boolean)
    if (messages.length) $toast(messages.join('\n'))
    // The record is saved, so lists have to show it. The page stays open, so that the next save can repeat the failed
    // steps.
    if (failed.length) platform.events.emit('refresh', { refresh: true })
    return !failed.length
  }

  let lastSave: Promise<unknown> = Promise.resolve()

  /** Runs saves one after another. Otherwise two quick saves of a new record would create it twice. */
  function queueSave(options: InterimSaveOptions = {}): Promise<boolean> {
    const savePromise = lastSave.then(() => validateAndSave(options))
    lastSave = savePromise.catch(() => false)
    return savePromise
  }

  /** The baseline of the blank record that the last save has opened. */
  let nextRecordBaseline: Baseline | undefined
  /** When the last save has opened another record, such as that of a resident who had just been typed in. */
  let otherRecordOpenedAt = Number.NEGATIVE_INFINITY

  /** Saves the record and opens a new one for the next resident. Returns false if the open record stays. */
  async function saveAndOpenNext(createNext: () => Opened): Promise<boolean> {
    const formerBaseline = openRecordState.baseline.value
    const isNextRecord = formerBaseline === nextRecordBaseline
    const isDoubleTap = performance.now() - otherRecordOpenedAt < DOUBLE_TAP_GUARD_MS
    // The second tap of a double tap would save the record that the first one has opened.
    if ((isNextRecord || isDoubleTap) && !recordPage.hasUnsavedChanges()) return false
    const isSaved = await recordPage.saveFormData()
    if (openRecordState.baseline.value !== formerBaseline) otherRecordOpenedAt = performance.now()
    if (!isSaved) return false
    await openRecordState.showRecord(createNext())
    nextRecordBaseline = openRecordState.baseline.value
    selectedTab.value = tabs[0] ?? ''
    scrollContainer.value?.scrollTo(0, 0)
    return true
  }

  return {
    ...recordPage,
    ...openRecordState,
    settleInputs,
    getRecordToSave,
    root: scrollContainer,
    tab: selectedTab,
    saveAndOpenNext,
    validate: validateAndShowErrors,
    /** Saves the record because another step needs it. Returns false if the save or one of its further steps fails. */
    saveInterim: (options?: InterimSaveOptions) => withLoadingMask('正在保存…', () => queueSave(options)),
  }
}
