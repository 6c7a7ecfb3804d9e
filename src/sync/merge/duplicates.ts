/** Tidies a table after its download: one row for each record, one household for each head. */
import { idNumberKey } from '@/common/id-card'
import { latestMoment } from '@/common/row-id'
import { isBlank } from '@/common/values'
import { isGiven } from '@/database/business-tables'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateUnjournaled } from '@/database/unjournaled'
import { isOnlyTurnedBack, isUnsent, REVERT_MARK } from '@/database/unsent'
import { byWorth, removeDuplicates } from '@/database/upkeep/duplicates'
import { runInTransaction } from '@/database/write-queue'
import { readRecord } from '@/records/stored'
import { isSame } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import { deepEqual } from './compare'
import { describeMembers, joinHouseholds } from './households'
import type { IsGone } from './seen'
import type { SyncedTable } from './types'

export interface HouseholdRow {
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
  memberRows: readonly HouseholdRow[]
  suggestedKeepRow: HouseholdRow
}

/** Whether the row can go without a loss: the server has it, and its people are in the other row too. */
function isSpare(row: HouseholdRow, kept: HouseholdRow): boolean {
  const [one, other] = [readRecord(row.data), readRecord(kept.data)]
  if (!one || !other) return false
  if (deepEqual(one, other)) return true
  return row.isSent === 1 && describeMembers(one) === describeMembers(other)
}

/** The household that stays, as the next download would make it of what the server has. */
function takeOver(row: HouseholdRow, known: HouseholdRow) {
  const theirs = readRecord(known.data) ?? {}
  const joined = joinHouseholds(readRecord(row.data) ?? {}, theirs, [readRecord(row.serverData)])
  const isSent = isSame(joined, theirs)
  return {
    id: row.id,
    ...toColumns('familyFile', isSent ? theirs : joined),
    itemId: known.itemId,
    uploadStatus: isSent ? '已上传' : row.uploadStatus,
    reason: isSent ? '' : row.reason,
    serverData: isSent ? null : known.data,
    digest: isSent ? known.digest : null,
    // The download missed it under its former identifier only.
    [REVERT_MARK]: null,
  }
}

/** Rows with one server identifier are one household, and so are those of one head. */
const SAME_HOUSEHOLD: ((row: HouseholdRow) => string)[] = [
  ({ itemId }) => itemId ?? '',
  ({ headCertNum }) => idNumberKey(headCertNum),
]

const knownTo = (isGone: IsGone) => (row: HouseholdRow) => !isBlank(row.itemId) && !isGone(row)

/** Several that the server knows by different identifiers are as many households, though they have one head. */
function withoutOthers(rows: readonly HouseholdRow[], isGone: IsGone): readonly HouseholdRow[] {
  const isKnown = knownTo(isGone)
  const ids = new Set(rows.filter(isKnown).map(({ itemId }) => itemId))
  return ids.size > 1 ? rows.filter((row) => !isKnown(row)) : rows
}

/**
 * Of the rows that are one household, the first is suggested to stay: one with changes that the server hasn't seen,
 * else one that the server knows.
 */
function sortOut(found: readonly HouseholdRow[], isGone: IsGone) {
  const isKnown = knownTo(isGone)
  const worth = (row: HouseholdRow) => (row.isSent ? Number(isKnown(row)) : 2)
  const rows = [...found].sort((one, other) => worth(other) - worth(one))
  const spare: HouseholdRow[] = []
  /** Rows that take over the identifier of one that goes. */
  const identified: ReturnType<typeof takeOver>[] = []
  const conflicts: DuplicateHouseholdConflict[] = []
  const settled = new Set<HouseholdRow>()
  for (const keyOf of SAME_HOUSEHOLD) {
    const groups = new Map<string, HouseholdRow[]>()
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
  isGone: IsGone,
): Promise<DuplicateHouseholdConflict[]> =>
  runInTransaction(async (tx) => {
    const { table } = entry
    const isRepeated = (key: string) => `${key} IN (
      SELECT ${key} FROM ${table} WHERE ${isGiven(key)} AND ${notDeletedCondition()}
      GROUP BY ${key} HAVING count(*) > 1
    )`
    const rows = await tx.sqlModel<HouseholdRow>(
      `SELECT id, headCertNum, headResidentName, itemId, divisionId, uploadStatus, data, serverData, reason, digest,
         NOT ${isUnsent(entry)} OR ${isOnlyTurnedBack(entry)} AS isSent
       FROM ${table}
       WHERE ${notDeletedCondition()} AND (${isRepeated('itemId')} OR ${isRepeated(`upper(trim(${headKey}))`)})
       ORDER BY ${byWorth(entry).join(' DESC, ')} DESC`,
    )
    const { spare, identified, conflicts } = sortOut(rows, isGone)
    await updateUnjournaled(table, identified, tx)
    const deletion = { is_deleted: 1, delete_time: latestMoment() }
    await updateUnjournaled(
      table,
      spare.map(({ id }) => ({ id, ...deletion })),
      tx,
    )
    return conflicts
  })

/** Answers the households that somebody has to decide about; other tables have none. */
export async function prepareSyncDedupe(
  entry: SyncedTable,
  isGone: IsGone = () => false,
): Promise<DuplicateHouseholdConflict[]> {
  const { table, headKey } = entry
  try {
    if (headKey) return await softDeleteDuplicateFamilyFileRows(entry, headKey, isGone)
    await removeDuplicates(entry)
  } catch (error) {
    console.warn(`清理重复数据失败(${table})`, error)
  }
  return []
}
