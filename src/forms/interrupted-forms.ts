/**
 * Stores unsaved forms, because the device may close the hidden application during a call or while the camera is open,
 * or run out of battery. The next start offers them to the doctor. Tablets are shared, so each doctor is offered only
 * their own.
 */
import { buildChangeSignature } from '@/common/change-signature'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-ids'
import { isRecord } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { repeatWhileVisible } from '@/guards/repeat-while-visible'
import { type PageQuery, platform } from '@/platform'
import type { CarriedOverValues } from './carry-over'
import type { FormRecord } from './types'
import type { OpenedRecord } from './use-open-record'

export interface UnsavedForm {
  /** The page that shows the form. */
  route: string
  query: PageQuery
  /** Such as "张伟的高血压随访". */
  title: string
  certNumId: string
  opened: OpenedRecord
  /** Only the changed values. Photos are large, and most were stored before. */
  changes: CarriedOverValues
  tab: string
  /** The input in open popups, by their names. */
  popups: Record<string, unknown>
}

export interface InterruptedForm extends UnsavedForm {
  /** The storage key. */
  key: string
  account?: string
}

const STORAGE_KEY_PREFIX = 'interrupted:'
const AUTOSAVE_INTERVAL_MS = 20_000

/**
 * Stores the unsaved form at regular intervals, and when the application is hidden. `captureForm` returns undefined if
 * nothing is unsaved.
 */
export function startAutosave(captureForm: () => UnsavedForm | undefined, isLocked: () => boolean) {
  const storageKey = `${STORAGE_KEY_PREFIX}${generateLocalRowId()}`
  let isOpen = true
  let storedSignature = ''
  /**
   * Covers only what the doctor can change. In the whole form, these values would be nested too deeply to be compared.
   */
  const getChangeSignature = (unsavedForm?: UnsavedForm) =>
    buildChangeSignature({ ...unsavedForm?.changes.record, ...unsavedForm?.popups, tab: unsavedForm?.tab })

  function deleteStoredForm(): void {
    storedSignature = ''
    platform.storage.remove(storageKey)
  }

  function storeForm(unsavedForm = captureForm()): void {
    deleteStoredForm()
    if (!unsavedForm || !isOpen) return
    storedSignature = getChangeSignature(unsavedForm)
    platform.storage.set(storageKey, {
      ...unsavedForm,
      key: storageKey,
      account: getLoginInfo().account,
    } satisfies InterruptedForm)
  }

  /** Writes only when something has changed, because photos take long to write. */
  function storeFormIfChanged(): void {
    // Another record may be loading into the form.
    if (isLocked()) return
    const unsavedForm = captureForm()
    if (getChangeSignature(unsavedForm) !== storedSignature) storeForm(unsavedForm)
  }

  const cleanups = [
    repeatWhileVisible(AUTOSAVE_INTERVAL_MS, storeFormIfChanged),
    platform.runtime.onHide(() => {
      storeForm()
      // Writes at once, because the device may close the hidden application at any moment.
      platform.storage.flush().catch(() => {})
    }),
    platform.events.on('app:givenUp', () => storeForm()),
  ]
  return {
    store: storeForm,
    clear: deleteStoredForm,
    stop() {
      isOpen = false
      deleteStoredForm()
      for (const cleanUp of cleanups) cleanUp()
    },
  }
}

export const deleteInterruptedForm = ({ key }: InterruptedForm): void => platform.storage.remove(key)

const isInterruptedForm = (value: unknown): value is InterruptedForm =>
  isRecord(value) && isRecord(value.opened) && isRecord(value.changes)

/** Returns the interrupted forms of the logged-in doctor, the last opened page first. */
export const readInterruptedForms = (): InterruptedForm[] =>
  platform.storage
    .keys()
    .filter((key) => key.startsWith(STORAGE_KEY_PREFIX))
    .toSorted()
    .reverse()
    .map((key) => platform.storage.get(key))
    .filter(isInterruptedForm)
    .filter(({ account }) => account === getLoginInfo().account)

/**
 * Deletes interrupted forms of a record that was saved meanwhile. Restoring them would overwrite or duplicate it.
 * `isSameRecord` compares the values and the day of an interrupted record with the saved one.
 */
export function deleteInterruptedFormsOf(
  pagePath: string,
  certNumId: unknown,
  isSameRecord: (interruptedRecord: FormRecord, day?: string) => boolean,
): void {
  readInterruptedForms()
    .filter(
      (interruptedForm) =>
        `/${interruptedForm.route}` === pagePath && isSameIdNumber(interruptedForm.certNumId, certNumId),
    )
    .filter(({ opened, changes }) => isSameRecord({ ...opened.record, ...changes.record }, opened.day))
    .forEach(deleteInterruptedForm)
}
