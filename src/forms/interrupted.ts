/**
 * A hidden application is closed as the device likes: behind a call, or behind the camera that a form asks for. An old
 * battery gives out without a word. What was being written waits here for the doctor who wrote it. Tablets are shared,
 * so each record has a place of its own, and nobody else is asked about it.
 */
import { buildChangeSignature } from '@/common/change-signature'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { isRecord } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { repeatWhileVisible } from '@/guards/while-shown'
import { type PageQuery, platform } from '@/platform'
import type { CarriedOverValues } from './natures'
import type { FormRecord } from './types'
import type { OpenedRecord } from './use-open-record'

export interface UnsavedForm {
  /** Where it was written. */
  route: string
  query: PageQuery
  /** "张伟的高血压随访" */
  title: string
  certNumId: string
  opened: OpenedRecord
  /** What was changed since. Photographs are large, and most were there before. */
  changes: CarriedOverValues
  tab: string
  /** What was written in open popups, by their names. */
  popups: Record<string, unknown>
}

export interface InterruptedForm extends UnsavedForm {
  /** In storage. */
  key: string
  account?: string
}

const PREFIX = 'interrupted:'
const KEEP_MS = 20_000

/** Keeps what `read` answers until it is stored, left or given up. */
export function startAutosave(read: () => UnsavedForm | undefined, isLocked: () => boolean) {
  const key = `${PREFIX}${generateLocalRowId()}`
  let isOpen = true
  let kept = ''
  /** What the doctor can change. A signature goes only so deep. */
  const signatureOf = (unsaved?: UnsavedForm) =>
    buildChangeSignature({ ...unsaved?.changes.record, ...unsaved?.popups, tab: unsaved?.tab })

  function forget(): void {
    kept = ''
    platform.storage.remove(key)
  }

  function keep(unsaved = read()): void {
    forget()
    if (!unsaved || !isOpen) return
    kept = signatureOf(unsaved)
    platform.storage.set(key, { ...unsaved, key, account: getLoginInfo().account } satisfies InterruptedForm)
  }

  /** Photographs are slow to write, and mostly nothing has changed. */
  function keepChanges(): void {
    // Another record may be on its way into the form.
    if (isLocked()) return
    const unsaved = read()
    if (signatureOf(unsaved) !== kept) keep(unsaved)
  }

  const ends = [
    repeatWhileVisible(KEEP_MS, keepChanges),
    platform.runtime.onHide(() => {
      keep()
      // Not behind what is being written already: there may be no later moment.
      platform.storage.flush().catch(() => {})
    }),
    platform.events.on('app:givenUp', () => keep()),
  ]
  return {
    keep,
    /** It was stored after all. */
    forget,
    stop() {
      isOpen = false
      forget()
      for (const end of ends) end()
    },
  }
}

/** The doctor has gone on with it, or doesn't want it any more. */
export const deleteInterruptedForm = ({ key }: InterruptedForm): void => platform.storage.remove(key)

const isInterrupted = (value: unknown): value is InterruptedForm =>
  isRecord(value) && isRecord(value.opened) && isRecord(value.changes)

/** What the doctor who is logged in was writing, the page that was opened last first. */
export const readInterruptedForms = (): InterruptedForm[] =>
  platform.storage
    .keys()
    .filter((key) => key.startsWith(PREFIX))
    .toSorted()
    .reverse()
    .map((key) => platform.storage.get(key))
    .filter(isInterrupted)
    .filter(({ account }) => account === getLoginInfo().account)

/**
 * The same record, begun before and never finished, would come back over the one that was written since, or beside it.
 * `isSame` is told what was begun, and on which day.
 */
export function deleteInterruptedFormsOf(
  page: string,
  certNumId: unknown,
  isSame: (begun: FormRecord, day?: string) => boolean,
): void {
  readInterruptedForms()
    .filter((begun) => `/${begun.route}` === page && isSameIdNumber(begun.certNumId, certNumId))
    .filter(({ opened, changes }) => isSame({ ...opened.record, ...changes.record }, opened.day))
    .forEach(deleteInterruptedForm)
}
