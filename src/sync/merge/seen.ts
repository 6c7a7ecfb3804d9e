/** What a download has shown of the server's records. */
import { isBlank } from '@/common/values'
import { keysOf } from './keys'
import type { ServerRow, SyncedTable } from './types'

/** Whether the server has given up an identifier; nothing while nobody can tell. */
export type IsGone = (itemId: unknown) => boolean | undefined

export function watchRecords(entry: SyncedTable) {
  const ids = new Set<string>()
  const keys = new Set<string>()
  let isOver = false
  let isComplete = false
  const isGone: IsGone = (itemId) => {
    if (ids.has(String(itemId))) return false
    return isOver ? isComplete : undefined
  }
  return {
    /** The server's identifiers. */
    ids: ids as ReadonlySet<string>,
    isGone,
    /** Answers whether any of the records came for the first time. */
    add(records: readonly ServerRow[]): boolean {
      const known = keys.size
      for (const record of records) {
        keys.add(keysOf(entry, record)[0]!.key)
        if (!isBlank(record.itemId)) ids.add(String(record.itemId))
      }
      return keys.size > known
    },
    /** Only a download from the first page on can tell what is missing on the server. */
    end(fromFirstPage: boolean): void {
      isOver = true
      isComplete = fromFirstPage
    },
  }
}
