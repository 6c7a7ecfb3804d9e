/** Stores how far each download got, so that an interrupted one can continue. */
import { timeSince } from '@/common/dates'
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

export interface ResumeCursor {
  /** The next page to download. */
  current: number
  account: string
  posturl: string
  /**
   * Storage key of the address. It tells the system server and the client server apart if both have the same address.
   */
  addressKey?: string
  updatedAt: number
}

const RESUME_CURSORS_KEY = 'sync_resume_cursor'

/** Records move between the server's pages. A download that continues after more than a day could miss some. */
const CURSOR_LIFETIME_MS = 86_400_000

function readCursors(): Record<string, ResumeCursor | undefined> {
  const storedCursors = getStorageSyncFormat(RESUME_CURSORS_KEY)
  return isRecord(storedCursors) ? (storedCursors as Record<string, ResumeCursor>) : {}
}

export function getResumeCursor(kind: string): ResumeCursor | undefined {
  const cursor = readCursors()[kind]
  return cursor && timeSince(cursor.updatedAt) < CURSOR_LIFETIME_MS ? cursor : undefined
}

export function saveResumeCursor(kind: string, cursor: Omit<ResumeCursor, 'updatedAt'>): void {
  platform.storage.set(RESUME_CURSORS_KEY, { ...readCursors(), [kind]: { ...cursor, updatedAt: Date.now() } })
}

export function clearResumeCursor(kind: string): void {
  const { [kind]: _, ...others } = readCursors()
  platform.storage.set(RESUME_CURSORS_KEY, others)
}

export const clearResumeCursors = (): void => platform.storage.remove(RESUME_CURSORS_KEY)
