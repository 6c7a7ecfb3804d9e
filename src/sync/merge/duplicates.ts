/**
 * Removes duplicates after a download. If they are households with different content, the doctor decides which one to
 * keep.
 */
import { normalizeIdNumber } from '@/common/id-card'
import { getLatestKnownTime } from '@/common/row-ids'
import { isBlank } from '@/common/values'
import { buildNotEmptyCondition } from '@/database/business-tables'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildRevertedRowCondition, buildUnsentCondition, REVERT_MARK_COLUMN } from '@/database/unsent'
import { buildDuplicateRanking, deleteDuplicates } from '@/database/upkeep/duplicates'
import { runInTransaction } from '@/database/write-queue'
import { parseRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { toColumns } from '../download/to-rows'
import { deepEqual } from './compare'
import { getMembersKey, mergeHouseholds } from './households'
import type { IsDeletedOnServer } from './seen-records'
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
  /** 1 if the row has no unsent changes. */
  isSent?: number
}

/** Households with the same head but different content. None is deleted until the doctor decides. */
export interface DuplicateHouseholdConflict {
  memberRows: readonly StoredHouseholdRow[]
  suggestedKeepRow: StoredHouseholdRow
}

/**
 * Whether the row can be deleted without loss: it equals the kept row, or it has no unsent changes and the same members.
 */
function isRedundant(row: StoredHouseholdRow, keptRow: StoredHouseholdRow): boolean {
  const [record, keptRecord] = [parseRecord(row.data), parseRecord(keptRow.data)]
  if (!record || !keptRecord) return false
  if (deepEqual(record, keptRecord)) return true
  return row.isSent === 1 && getMembersKey(record) === getMembersKey(keptRecord)
}

/** Merges the kept row with the record of its duplicate, whose server identifier it takes over. */
function mergeWithServerRow(keptRow: StoredHouseholdRow, rowOnServer: StoredHouseholdRow) {
  const serverRecord = parseRecord(rowOnServer.data) ?? {}
  const mergedRecord = mergeHouseholds(parseRecord(keptRow.data) ?? {}, serverRecord, [
    parseRecord(keptRow.serverData),
  ])
  const isSameAsServer = isSameValue(mergedRecord, serverRecord)
  return {
    id: keptRow.id,
    ...toColumns('familyFile', isSameAsServer ? serverRecord : mergedRecord),
    itemId: rowOnServer.itemId,
    uploadStatus: isSameAsServer ? '已上传' : keptRow.uploadStatus,
    reason: isSameAsServer ? '' : keptRow.reason,
    serverData: isSameAsServer ? null : rowOnServer.data,
    digest: isSameAsServer ? rowOnServer.digest : null,
    // Clears the mark: only the former server identifier was missing, not the household.
    [REVERT_MARK_COLUMN]: null,
  }
}

/** Rows that share one of these keys are the same household: the server identifier, or the ID number of the head. */
const HOUSEHOLD_KEY_GETTERS: ((row: StoredHouseholdRow) => string)[] = [
  ({ itemId }) => itemId ?? '',
  ({ headCertNum }) => normalizeIdNumber(headCertNum),
]

/** Returns a function that tells whether the server still has the household of a row. */
const createOnServerCheck = (isDeletedOnServer: IsDeletedOnServer) => (row: StoredHouseholdRow) =>
  !isBlank(row.itemId) && !isDeletedOnServer(row)

/**
 * Omits rows that have different identifiers on the server: those are separate households, although they have the same
 * head.
 */
function omitSeparateHouseholds(
  rows: readonly StoredHouseholdRow[],
  isDeletedOnServer: IsDeletedOnServer,
): readonly StoredHouseholdRow[] {
  const isOnServer = createOnServerCheck(isDeletedOnServer)
  const serverIds = new Set(rows.filter(isOnServer).map(({ itemId }) => itemId))
  return serverIds.size > 1 ? rows.filter((row) => !isOnServer(row)) : rows
}

/**
 * Decides which duplicates are deleted, and which the doctor has to decide about. Suggests keeping a row with unsent
 * changes, or else one that the server has.
 */
function classifyDuplicates(
  duplicateRows: readonly StoredHouseholdRow[],
  isDeletedOnServer: IsDeletedOnServer,
) {
  const isOnServer = createOnServerCheck(isDeletedOnServer)
  const getKeepPriority = (row: StoredHouseholdRow) => (row.isSent ? Number(isOnServer(row)) : 2)
  const rows = [...duplicateRows].sort((one, other) => getKeepPriority(other) - getKeepPriority(one))
  const redundantRows: StoredHouseholdRow[] = []
  /** Kept rows that take over the server identifier of a deleted one. */
  const updatedRows: ReturnType<typeof mergeWithServerRow>[] = []
  const conflicts: DuplicateHouseholdConflict[] = []
  const handledRows = new Set<StoredHouseholdRow>()
  for (const getKey of HOUSEHOLD_KEY_GETTERS) {
    const rowsByKey = new Map<string, StoredHouseholdRow[]>()
    for (const row of rows) {
      if (!handledRows.has(row)) rowsByKey.set(getKey(row), [...(rowsByKey.get(getKey(row)) ?? []), row])
    }
    rowsByKey.delete('')
    for (const group of rowsByKey.values()) {
      const memberRows = omitSeparateHouseholds(group, isDeletedOnServer)
      const [suggestedKeepRow, ...otherRows] = memberRows
      if (!suggestedKeepRow || !otherRows.length) continue
      const areRedundant = otherRows.every((row) => isRedundant(row, suggestedKeepRow))
      if (areRedundant) {
        redundantRows.push(...otherRows)
        const rowOnServer = otherRows.find(isOnServer)
        if (rowOnServer && !isOnServer(suggestedKeepRow)) {
          updatedRows.push(mergeWithServerRow(suggestedKeepRow, rowOnServer))
        }
      } else conflicts.push({ memberRows, suggestedKeepRow })
      for (const row of areRedundant ? otherRows : memberRows) handledRows.add(row)
    }
  }
  return { redundantRows, updatedRows, conflicts }
}

/** Soft-deletes redundant households, and returns those that the doctor has to decide about. */
const softDeleteDuplicateFamilyFileRows = (
  entry: SyncedTable,
  headKey: string,
  isDeletedOnServer: IsDeletedOnServer,
): Promise<DuplicateHouseholdConflict[]> =>
  runInTransaction(async (tx) => {
    const { table } = entry
    const buildRepeatedValueCondition = (column: string) => `${column} IN (
      SELECT ${column} FROM ${table} WHERE ${buildNotEmptyCondition(column)} AND ${notDeletedCondition()}
      GROUP BY ${column} HAVING count(*) > 1
    )`
    const rows = await tx.sqlModel<StoredHouseholdRow>(
      `SELECT id, headCertNum, headResidentName, itemId, divisionId, uploadStatus, data, serverData, reason, digest,
         NOT ${buildUnsentCondition(entry)} OR ${buildRevertedRowCondition(entry)} AS isSent
       FROM ${table}
       WHERE ${notDeletedCondition()} AND (${buildRepeatedValueCondition('itemId')} OR ${buildRepeatedValueCondition(`upper(trim(${headKey}))`)})
       ORDER BY ${buildDuplicateRanking(entry).join(' DESC, ')} DESC`,
    )
    const { redundantRows, updatedRows, conflicts } = classifyDuplicates(rows, isDeletedOnServer)
    await updateRowsWithoutJournal(table, updatedRows, tx)
    const deletionColumns = { is_deleted: 1, delete_time: getLatestKnownTime() }
    await updateRowsWithoutJournal(
      table,
      redundantRows.map(({ id }) => ({ id, ...deletionColumns })),
      tx,
    )
    return conflicts
  })

/** Removes duplicates. Returns the households that the doctor has to decide about. */
export async function prepareSyncDedupe(
  entry: SyncedTable,
  isDeletedOnServer: IsDeletedOnServer = () => false,
): Promise<DuplicateHouseholdConflict[]> {
  const { table, headKey } = entry
  try {
    if (headKey) return await softDeleteDuplicateFamilyFileRows(entry, headKey, isDeletedOnServer)
    await deleteDuplicates(entry)
  } catch (error) {
    console.warn(`清理重复数据失败(${table})`, error)
  }
  return []
}
