/** How far each download got, so that one that was interrupted goes on from there. */
import { timeSince } from '@/common/dates'
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

export interface ResumeCursor {
  /** The next page to fetch. */
  current: number
  account: string
  posturl: string
  /** One address may lead to two servers. */
  addressKey?: string
  /** When it was written. */
  updatedAt: number
}

const KEY = 'sync_resume_cursor'

/** On the server, records move between pages. After a day nobody knows any more what was on the earlier ones. */
const VALID_MS = 86_400_000

function readAll(): Record<string, ResumeCursor | undefined> {
  const stored = getStorageSyncFormat(KEY)
  return isRecord(stored) ? (stored as Record<string, ResumeCursor>) : {}
}

export function getResumeCursor(kind: string): ResumeCursor | undefined {
  const cursor = readAll()[kind]
  return cursor && timeSince(cursor.updatedAt) < VALID_MS ? cursor : undefined
}

export function saveResumeCursor(kind: string, cursor: Omit<ResumeCursor, 'updatedAt'>): void {
  platform.storage.set(KEY, { ...readAll(), [kind]: { ...cursor, updatedAt: Date.now() } })
}

export function clearResumeCursor(kind: string): void {
  const { [kind]: _, ...others } = readAll()
  platform.storage.set(KEY, others)
}

export const clearResumeCursors = (): void => platform.storage.remove(KEY)
