/** Tidies a table after its download: one row for each record, one household for each head. */
import { normalizeIdNumber } from '@/common/id-card'
import { getLatestKnownTime } from '@/common/row-id'
import { isBlank } from '@/common/values'
import { buildNotEmptyCondition } from '@/database/business-tables'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildRevertedRowCondition, buildUnsentCondition, REVERT_MARK_COLUMN } from '@/database/unsent'
import { buildDuplicateRanking, deleteDuplicates } from '@/database/upkeep/duplicates'
import { runInTransaction } from '@/database/write-queue'
import { parseRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import { deepEqual } from './compare'
import { describeMembers, mergeHouseholds } from './households'
import type { IsDeletedOnServer } from './seen'
import type { SyncedTable } from './types'

export interface StoredHouseholdRow {
  id: number
  headCertNum: string | null
  headResidentName: string | null
  itemId: string | null
  divisionId?: string | null
  uploadStatus: string | null
  data: string | null
  serverData?: string | null
  reason?: string | null
  digest?: number | null
  /** 1 when the server has all of it. */
  isSent?: number
}

/** Households of one head that say different things. Nothing of them is deleted until somebody decides. */
export interface DuplicateHouseholdConflict {
  memberRows: readonly StoredHouseholdRow[]
  suggestedKeepRow: StoredHouseholdRow
}

/** Whether the row can go without a loss: the server has it, and its people are in the other row too. */
function isSpare(row: StoredHouseholdRow, kept: StoredHouseholdRow): boolean {
  const [one, other] = [parseRecord(row.data), parseRecord(kept.data)]
  if (!one || !other) return false
  if (deepEqual(one, other)) return true
  return row.isSent === 1 && describeMembers(one) === describeMembers(other)
}

/** The household that stays, as the next download would make it of what the server has. */
function takeOver(row: StoredHouseholdRow, known: StoredHouseholdRow) {
  const theirs = parseRecord(known.data) ?? {}
  const joined = mergeHouseholds(parseRecord(row.data) ?? {}, theirs, [parseRecord(row.serverData)])
  const isSent = isSameValue(joined, theirs)
  return {
    id: row.id,
    ...toColumns('familyFile', isSent ? theirs : joined),
    itemId: known.itemId,
    uploadStatus: isSent ? '已上传' : row.uploadStatus,
    reason: isSent ? '' : row.reason,
    serverData: isSent ? null : known.data,
    digest: isSent ? known.digest : null,
    // The download missed it under its former identifier only.
    [REVERT_MARK_COLUMN]: null,
  }
}

/** Rows with one server identifier are one household, and so are those of one head. */
const SAME_HOUSEHOLD: ((row: StoredHouseholdRow) => string)[] = [
  ({ itemId }) => itemId ?? '',
  ({ headCertNum }) => normalizeIdNumber(headCertNum),
]

const knownTo = (isGone: IsDeletedOnServer) => (row: StoredHouseholdRow) =>
  !isBlank(row.itemId) && !isGone(row)

/** Several that the server knows by different identifiers are as many households, though they have one head. */
function withoutOthers(
  rows: readonly StoredHouseholdRow[],
  isGone: IsDeletedOnServer,
): readonly StoredHouseholdRow[] {
  const isKnown = knownTo(isGone)
  const ids = new Set(rows.filter(isKnown).map(({ itemId }) => itemId))
  return ids.size > 1 ? rows.filter((row) => !isKnown(row)) : rows
}

/**
 * Of the rows that are one household, the first is suggested to stay: one with changes that the server hasn't seen,
 * else one that the server knows.
 */
function sortOut(found: readonly StoredHouseholdRow[], isGone: IsDeletedOnServer) {
  const isKnown = knownTo(isGone)
  const worth = (row: StoredHouseholdRow) => (row.isSent ? Number(isKnown(row)) : 2)
  const rows = [...found].sort((one, other) => worth(other) - worth(one))
  const spare: StoredHouseholdRow[] = []
  /** Rows that take over the identifier of one that goes. */
  const identified: ReturnType<typeof takeOver>[] = []
  const conflicts: DuplicateHouseholdConflict[] = []
  const settled = new Set<StoredHouseholdRow>()
  for (const keyOf of SAME_HOUSEHOLD) {
    const groups = new Map<string, StoredHouseholdRow[]>()
    for (const row of rows) {
      if (!settled.has(row)) groups.set(keyOf(row), [...(groups.get(keyOf(row)) ?? []), row])
    }
    groups.delete('')
    for (const group of groups.values()) {
      const memberRows = withoutOthers(group, isGone)
      const [suggestedKeepRow, ...others] = memberRows
      if (!suggestedKeepRow || !others.length) continue
      const areSpare = others.every((row) => isSpare(row, suggestedKeepRow))
      if (areSpare) {
        spare.push(...others)
        const known = others.find(isKnown)
        if (known && !isKnown(suggestedKeepRow)) {
          identified.push(takeOver(suggestedKeepRow, known))
        }
      } else conflicts.push({ memberRows, suggestedKeepRow })
      for (const row of areSpare ? others : memberRows) settled.add(row)
    }
  }
  return { spare, identified, conflicts }
}

/** Soft-deletes the spare households, and answers those that need a decision. */
const softDeleteDuplicateFamilyFileRows = (
  entry: SyncedTable,
  headKey: string,
  isGone: IsDeletedOnServer,
): Promise<DuplicateHouseholdConflict[]> =>
  runInTransaction(async (tx) => {
    const { table } = entry
    const isRepeated = (key: string) => `${key} IN (
      SELECT ${key} FROM ${table} WHERE ${buildNotEmptyCondition(key)} AND ${notDeletedCondition()}
      GROUP BY ${key} HAVING count(*) > 1
    )`
    const rows = await tx.sqlModel<StoredHouseholdRow>(
      `SELECT id, headCertNum, headResidentName, itemId, divisionId, uploadStatus, data, serverData, reason, digest,
         NOT ${buildUnsentCondition(entry)} OR ${buildRevertedRowCondition(entry)} AS isSent
       FROM ${table}
       WHERE ${notDeletedCondition()} AND (${isRepeated('itemId')} OR ${isRepeated(`upper(trim(${headKey}))`)})
       ORDER BY ${buildDuplicateRanking(entry).join(' DESC, ')} DESC`,
    )
    const { spare, identified, conflicts } = sortOut(rows, isGone)
    await updateRowsWithoutJournal(table, identified, tx)
    const deletion = { is_deleted: 1, delete_time: getLatestKnownTime() }
    await updateRowsWithoutJournal(
      table,
      spare.map(({ id }) => ({ id, ...deletion })),
      tx,
    )
    return conflicts
  })

/** Answers the households that somebody has to decide about; other tables have none. */
export async function prepareSyncDedupe(
  entry: SyncedTable,
  isGone: IsDeletedOnServer = () => false,
): Promise<DuplicateHouseholdConflict[]> {
  const { table, headKey } = entry
  try {
    if (headKey) return await softDeleteDuplicateFamilyFileRows(entry, headKey, isGone)
    await deleteDuplicates(entry)
  } catch (error) {
    console.warn(`清理重复数据失败(${table})`, error)
  }
  return []
}
