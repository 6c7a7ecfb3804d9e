/** What a download has shown of the server's records. */
import { isBlank, text } from '@/common/values'
import { isOfAnother, keysOf } from './keys'
import type { ServerRow, SyncedTable } from './types'

/**
 * Whether the server has given up a record; nothing while nobody can tell. It shows each doctor their own villages, so
 * only what belongs to a grid of which something came can be missing.
 */
export type IsGone = (row: { itemId?: unknown; divisionId?: unknown }) => boolean | undefined

export function watchRecords(entry: SyncedTable) {
  const ids = new Set<string>()
  const grids = new Set<string>()
  /** Whose the record with a key is. */
  const residents = new Map<string, Pick<ServerRow, 'certNumId' | 'residentName'>>()
  const keyOf = (record: ServerRow) => keysOf(entry, record)[0]!.key
  let isOver = false
  let isComplete = false
  const isGone: IsGone = ({ itemId, divisionId }) => {
    if (ids.has(String(itemId))) return false
    return isOver ? isComplete && grids.has(text(divisionId)) : undefined
  }
  return {
    /** The server's identifiers. */
    ids: ids as ReadonlySet<string>,
    /** Of which something came. */
    grids: grids as ReadonlySet<string>,
    isGone,
    /** Answers whether any of the records came for the first time. */
    add(records: readonly ServerRow[]): boolean {
      const known = residents.size
      for (const record of records) {
        const { certNumId, residentName } = record
        const key = keyOf(record)
        if (!residents.has(key)) residents.set(key, { certNumId, residentName })
        if (!isBlank(record.itemId)) ids.add(String(record.itemId))
        grids.add(text(record.divisionId))
      }
      return residents.size > known
    },
    /** Whether the record has the identifier under which another resident's came before, whose place it would take. */
    isMixedUp: (record: ServerRow): boolean => isOfAnother(residents.get(keyOf(record)) ?? {}, record),
    /** Only a download from the first page on can tell what is missing on the server. */
    end(fromFirstPage: boolean): void {
      isOver = true
      isComplete = fromFirstPage
    },
  }
}
