/** Tidies a table after its download: one row for each record, one household for each head. */

import { notDeletedCondition } from '@/database/soft-delete'
import { updateRows } from '@/database/update-rows'
import { removeDuplicates } from '@/database/upkeep/duplicates'
import { runInTransaction } from '@/database/write-queue'
import { deepEqual } from './compare'
import { readForm } from './form'
import { describeMembers, hasUnsentEdits } from './households'
import { backfillSyncItemId } from './item-ids'
import type { SyncedTable } from './types'

export interface HouseholdRow {
  id: number
  headCertNum: string
  headResidentName: string | null
  itemId: string | null
  uploadStatus: string | null
  data: string | null
}

/** Households of one head that say different things. Nothing of them is deleted until somebody decides. */
export interface DuplicateHouseholdConflict {
  memberRows: HouseholdRow[]
  suggestedKeepRow: HouseholdRow
}

/** Whether the row can go without a loss: the server has it, and its people are in the other row too. */
function isSpare(row: HouseholdRow, kept: HouseholdRow): boolean {
  const [one, other] = [readForm(row.data), readForm(kept.data)]
  if (!one || !other) return false
  if (deepEqual(one, other)) return true
  return (
    row.uploadStatus === '已上传' &&
    describeMembers(one) === describeMembers(other) &&
    !hasUnsentEdits(one, other)
  )
}

/** The latest with changes that the server hasn't seen, else the latest that the server knows. */
const suggestKeepRow = (rows: HouseholdRow[]) =>
  rows.find(({ uploadStatus }) => uploadStatus !== '已上传') ?? rows.find(({ itemId }) => itemId) ?? rows[0]!

/** Soft-deletes the spare households, and answers those that need a decision. */
const softDeleteDuplicateFamilyFileRows = (
  { table }: SyncedTable,
  head: string,
): Promise<DuplicateHouseholdConflict[]> =>
  runInTransaction(async (tx) => {
    const rows = await tx.sqlModel<HouseholdRow & { head: string }>(
      `SELECT id, headCertNum, headResidentName, itemId, uploadStatus, data, ${head} AS head FROM ${table}
       WHERE ${notDeletedCondition()} AND ${head} IN (
         SELECT ${head} FROM ${table} WHERE ${head} != '' AND ${notDeletedCondition()}
         GROUP BY ${head} HAVING count(*) > 1
       )
       ORDER BY id DESC`,
    )
    const conflicts: DuplicateHouseholdConflict[] = []
    const spare: HouseholdRow[] = []
    for (const head of new Set(rows.map((row) => row.head))) {
      const memberRows = rows.filter((row) => row.head === head)
      const suggestedKeepRow = suggestKeepRow(memberRows)
      const others = memberRows.filter((row) => row !== suggestedKeepRow)
      if (others.every((row) => isSpare(row, suggestedKeepRow))) spare.push(...others)
      else conflicts.push({ memberRows, suggestedKeepRow })
    }
    const deletion = { is_deleted: 1, delete_time: Date.now() }
    await updateRows(
      table,
      spare.map(({ id }) => ({ id, ...deletion })),
      tx,
    )
    return conflicts
  })

/** Answers the households that somebody has to decide about; other tables have none. */
export async function prepareSyncDedupe(entry: SyncedTable): Promise<DuplicateHouseholdConflict[]> {
  const { table, itemId, headKey } = entry
  if (itemId) await backfillSyncItemId(entry)
  try {
    if (headKey) return await softDeleteDuplicateFamilyFileRows(entry, `upper(trim(${headKey}))`)
    await removeDuplicates(entry)
  } catch (error) {
    console.warn(`清理重复数据失败(${table})`, error)
  }
  return []
}
