/** Rows that were sent to the platform as new records and never answered: it may hold them all the same. */
import { platform } from '@/platform'

const storageKey = (table: string) => `unansweredUploads_${table}`

export function unansweredRows(table: string): number[] {
  const stored = platform.storage.get(storageKey(table))
  return Array.isArray(stored) ? stored : []
}

/** To be called before the records leave: the application may end before the answer comes. */
export async function expectAnswers(table: string, ids: readonly number[]): Promise<void> {
  if (!ids.length) return
  platform.storage.set(storageKey(table), [...new Set([...unansweredRows(table), ...ids])])
  await platform.storage.flush()
}

export function forgetUnanswered(table: string, ids: readonly number[]): void {
  const waiting = unansweredRows(table)
  const left = waiting.filter((id) => !ids.includes(id))
  if (left.length < waiting.length) platform.storage.set(storageKey(table), left)
}
