/**
 * The page of one record about one resident, whatever its kind: it opens the record, shows where something is missing,
 * stores what the doctor has changed, and goes on with what is stored.
 */
import { ref } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { usePage } from '@/navigation/page'
import { findChangedPopups, type UnsavedChangesGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import { UserFacingError } from '@/records/refusal'
import type { RecordEdit, SavedRecord } from '@/records/store-record'
import { getChanges } from '@/records/versions'
import { reopenPopups } from '@/widgets/writing'
import { getFailureMessages, type ValidationFailure, type ValidationRules, validateForm } from './checks'
import { omitInapplicableValues } from './conditions'
import { deleteInterruptedForm, type InterruptedForm, startAutosave, type UnsavedForm } from './interrupted'
import type { CarriedOverValues } from './natures'
import { showFirstError } from './show-first-error'
import { type Form, type FormRecord, findField, type Origins } from './types'
import { type OpenedRecord, type OpeningOptions, useOpenRecord } from './use-open-record'
import { useRecordPage } from './use-record-page'

/** What the doctor has made of the open record. */
export interface FormEdit extends RecordEdit {
  /** Where its values came from when it was opened. */
  origins: Origins
}

interface Saving {
  /** What has to be certain before a save. Answers false when the doctor thinks better of it. */
  prepareSave?: () => Promise<boolean> | boolean
  rules?: (form: Form) => ValidationRules
  /** How the doctor hears what is missing; usually by the messages of the checks. */
  showFailures?: (failures: readonly ValidationFailure[]) => Promise<void>
  /** Asked once nothing is missing. Answers false when the doctor thinks better of it. */
  confirm?: () => Promise<boolean>
  save: (edit: FormEdit) => Promise<SavedRecord> | SavedRecord
  /** What else a save brings about, each step in words for the doctor. Nothing that fails here takes the save back. */
  onSaved?: (record: FormRecord) => Promise<{ done: string[]; failed: string[] } | undefined>
  /** The tabs between which the doctor can choose. */
  tabs?: readonly string[]
  /** What the page has to save, where its form may show something else. */
  getCurrentValues?: () => CarriedOverValues
  /** What was begun on pages beside this one, and is left together with it. */
  otherTabsGuard?: UnsavedChangesGuard
  unload?: () => void
}

/** How a save along the way differs from the doctor's own. */
interface InterimSaveOptions {
  /** Demands nothing else. */
  keys?: readonly string[]
  /** Said in place of "保存成功"; nothing is said for the empty text. */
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
  getCurrentValues = () => opening.form,
  otherTabsGuard,
  unload,
  ...opening
}: OpeningOptions<Opened> & Saving) {
  const { form, name } = opening
  /** The element that holds the form. */
  const root = ref<HTMLElement>()
  const tab = ref(tabs[0] ?? '')
  const page = useRecordPage({
    record: getRecordToSave,
    resident: () => open.resident(),
    save: () => store(),
    state: form.state,
    otherTabsGuard,
    unload,
  })
  const open = useOpenRecord(opening, page.captureSnapshot, () => interruption.keep(), goOn)

  /** What a save stores of the form. A new record doesn't repeat what an answer hid in the one that it began with. */
  function getRecordToSave(): FormRecord {
    const { id, shown = {} } = open.baseline.value ?? {}
    return omitInapplicableValues(form, id === undefined ? {} : shown, getCurrentValues().record)
  }

  const inPopups = () => Object.fromEntries(findChangedPopups(own).map(({ name, read }) => [name, read()]))

  function unsaved(popups: UnsavedForm['popups'] = inPopups()): UnsavedForm | undefined {
    const isWritten = page.hasUnsavedChanges() || Object.keys(popups).length > 0
    const record = isWritten ? open.captureUnsavedRecord(getCurrentValues()) : undefined
    return record && { ...record, tab: tab.value, popups }
  }
  const interruption = startAutosave(unsaved, () => form.state.locked === true)
  const own = usePage({ unload: interruption.stop })

  function goOn(interrupted: InterruptedForm): void {
    tab.value = interrupted.tab
    reopenPopups(own, interrupted.popups)
    // They aren't drawn yet.
    interruption.keep(unsaved(interrupted.popups))
    deleteInterruptedForm(interrupted)
  }

  /** Answers whether nothing is missing. Otherwise it says what, and shows the first place, on whatever tab it is. */
  function validate(keys?: readonly string[]): boolean {
    const failures = rules ? validateForm(form, rules(form), keys) : []
    if (!failures[0]) return true
    const place = findField(form.definition, failures[0].key)?.card.tab
    if (place !== undefined && tabs.includes(place)) tab.value = place
    void showMissing(failures)
    return false
  }

  async function showMissing(failures: readonly ValidationFailure[]): Promise<void> {
    if (showFailures) await showFailures(failures)
    else $toast(getFailureMessages(failures).join('\n'))
    await showFirstError(root.value)
  }

  /** Answers whether the record is about whom it names, also right after somebody else was typed. */
  const settleInputs = async (): Promise<boolean> =>
    (await page.settlePendingInputs()) && (!prepareSave || (await prepareSave())) && open.confirmResident()

  async function storeOnce({ keys, successMessage: told }: InterimSaveOptions): Promise<boolean> {
    if (!open.baseline.value || !(await settleInputs())) return false
    if (!validate(keys) || (confirm && !(await confirm()))) return false
    const now = getRecordToSave()
    let message: string
    try {
      const { id, record, read, told: more } = await save({ ...open.baseline.value!, now })
      message = told ?? more ?? '保存成功'
      // What was typed meanwhile is still to be saved.
      const typed = getChanges(now, getRecordToSave())
      const stored = Object.entries({ ...record, ...typed })
      form.fill(Object.fromEntries(stored.filter(([key, value]) => form.record[key] !== value)))
      open.setBaseline({ id, read, shown: { ...now, ...record } })
      if (Object.keys(typed).length) interruption.keep()
      else {
        page.captureSnapshot()
        interruption.forget()
      }
    } catch (error) {
      console.error(`保存${name}失败`, errorText(error))
      $toast(error instanceof UserFacingError ? error.message : `保存失败:${translateError(error)}`)
      return false
    }
    const { done, failed } = (await onSaved?.(form.record)) ?? { done: [], failed: [] }
    const lines = [...done, ...failed, failed.length ? `${name}已保存` : message].filter(Boolean)
    if (lines.length) $toast(lines.join('\n'))
    // With a failed step the page stays, and the next save tries again.
    if (failed.length) platform.events.emit('refresh', { refresh: true })
    return !failed.length
  }

  let latest: Promise<unknown> = Promise.resolve()

  /** Saves wait for each other: of two first ones the second changes the record that the first has made. */
  function store(way: InterimSaveOptions = {}): Promise<boolean> {
    const saved = latest.then(() => storeOnce(way))
    latest = saved.catch(() => false)
    return saved
  }

  /** The record has begun by itself after the last one. */
  let follows = false

  /**
   * People come one after another: as soon as a new record is saved, the next one begins. Answers false when nothing
   * was saved.
   */
  async function saveAndOpenNext(next: () => Opened): Promise<boolean> {
    // The second half of a double tap was meant for the last one.
    if ((follows && !open.isStored.value && !page.hasUnsavedChanges()) || !(await page.saveFormData()))
      return false
    follows = true
    await open.showRecord(next())
    tab.value = tabs[0] ?? ''
    root.value?.scrollTo(0, 0)
    return true
  }

  return {
    ...page,
    ...open,
    settleInputs,
    getRecordToSave,
    root,
    tab,
    saveAndOpenNext,
    validate,
    /** Saves along the way; answers whether the record is stored. */
    saveInterim: (way?: InterimSaveOptions) => withLoadingMask('正在保存…', () => store(way)),
  }
}
