/**
 * A hidden application is closed as the device likes: behind a call, or behind the camera that a form asks for. What was
 * being written waits here for the doctor who wrote it. Tablets are shared, so each record has a place of its own, and
 * nobody else is asked about it.
 */
import { generateLocalRowId } from '@/common/row-id'
import { isRecord } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import { type PageQuery, platform } from '@/platform'
import type { Carried } from './natures'
import type { OpenedRecord } from './use-open-record'

export interface Unsaved {
  /** Where it was written. */
  route: string
  query: PageQuery
  /** "张伟的高血压随访" */
  title: string
  certNumId: string
  opened: OpenedRecord
  /** What was changed since. Photographs are large, and most were there before. */
  changes: Carried
  tab: string
  /** What was written in open popups, by their names. */
  popups: Record<string, unknown>
}

export interface Interrupted extends Unsaved {
  /** In storage. */
  key: string
  account?: string
}

const PREFIX = 'interrupted:'

/** Keeps what `read` answers for as long as the application is hidden. */
export function keepWhileHidden(read: () => Unsaved | undefined) {
  const key = `${PREFIX}${generateLocalRowId()}`
  const forget = () => platform.storage.remove(key)
  const stopKeeping = platform.runtime.onHide(() => {
    const unsaved = read()
    if (!unsaved) return
    platform.storage.set(key, { ...unsaved, key, account: getLoginInfo().account } satisfies Interrupted)
    // Not behind what is being written already: there may be no later moment.
    platform.storage.flush().catch(() => {})
  })
  const stopForgetting = platform.runtime.onShow(forget)
  return {
    /** It was stored after all. */
    forget,
    stop() {
      forget()
      stopKeeping()
      stopForgetting()
    },
  }
}

/** The doctor has gone on with it, or doesn't want it any more. */
export const forgetInterrupted = ({ key }: Interrupted): void => platform.storage.remove(key)

const isInterrupted = (value: unknown): value is Interrupted =>
  isRecord(value) && isRecord(value.opened) && isRecord(value.changes)

/** What the doctor who is logged in was writing, the page that was opened last first. */
export const interruptedRecords = (): Interrupted[] =>
  platform.storage
    .keys()
    .filter((key) => key.startsWith(PREFIX))
    .toSorted()
    .reverse()
    .map((key) => platform.storage.get(key))
    .filter(isInterrupted)
    .filter(({ account }) => account === getLoginInfo().account)
