/** Merges downloaded records into the stored rows. Unsent changes always stay. */
import { isRightIdCardLength, normalizeIdNumber } from '@/common/id-card'
import { isBlank, toText } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { deleteFulfilledDueVisits } from '@/database/due-visits'
import { journal, logDataOp } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { reserveRowIds } from '@/database/row-ids'
import { databaseSchema } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { correctResidentInRecords } from '@/records/correct-resident'
import { readUnansweredAttempts, type UploadAttempt } from '../upload-attempts'
import { sameVal } from './compare'
import { decideMerge, type MergeDecision, withServerId } from './decide-merge'
import { withDigest } from './digest'
import { backfillSyncItemId } from './item-ids'
import { getLookupKeys, haveDifferentResidents } from './keys'
import { matchRows, readLocalRows } from './match-rows'
import type { IsDeletedOnServer } from './seen-records'
import type { LocalRow, MergeResult, ServerRow, SyncedTable } from './types'

/** Small enough for one SQL statement, and for the page to respond between two batches. */
const MERGE_BATCH_SIZE = 200

/** Inserts new rows and replaces stored ones. Columns that the new row lacks become empty. */
async function upsertRows(tx: Tx, table: BusinessTableName, rows: readonly LocalRow[]): Promise<void> {
  if (!rows[0]) return
  const columns = Object.keys(rows[0])
  const placeholders = `(${columns.map(() => '?').join()})`
  const assignments = Object.keys(databaseSchema[table]).flatMap((column) =>
    column === 'id' ? [] : [`${column} = excluded.${column}`],
  )
  await tx.execSql(
    `INSERT INTO ${table} (${columns.join()}) VALUES ${rows.map(() => placeholders).join()}
     ON CONFLICT (id) DO UPDATE SET ${assignments.join()}`,
    rows.flatMap((row) => columns.map((column) => row[column])),
  )
}

const getRowsWithOutcome = (decisions: readonly MergeDecision[], ...outcomes: MergeDecision['outcome'][]) =>
  decisions.flatMap((one) => (outcomes.includes(one.outcome) && 'row' in one && one.row) || [])

const getInsertedAndUpdatedRows = (decisions: readonly MergeDecision[]) =>
  getRowsWithOutcome(decisions, 'inserted', 'updated')

async function saveDecisions(
  tx: Tx,
  { table, linkKey }: SyncedTable,
  decisions: readonly MergeDecision[],
): Promise<void> {
  await upsertRows(tx, table, getInsertedAndUpdatedRows(decisions))
  // Not journaled, because the doctor's changes in these rows were journaled when they were saved.
  await updateRowsWithoutJournal(table, getRowsWithOutcome(decisions, 'kept'), tx)
  await updateRowsWithoutJournal(table, getRowsWithOutcome(decisions, 'unchanged'), tx)
  if (linkKey?.day) await deleteFulfilledDueVisits(tx)
}

/**
 * A correction of an ID number or, in an archive, of the name. `local` is the row before, `row` the one after the
 * correction.
 */
interface ResidentCorrection {
  local: LocalRow
  row: LocalRow
}

function getResidentCorrections(
  { table, headKey = 'certNumId' }: SyncedTable,
  decision: MergeDecision,
  localRow?: LocalRow,
): ResidentCorrection[] {
  const correctedRow = 'row' in decision ? decision.row : undefined
  if (!correctedRow || !localRow || !(headKey in correctedRow)) return []
  const isRenamed = table === 'profile' && toText(correctedRow.residentName) !== toText(localRow.residentName)
  return isRenamed || normalizeIdNumber(correctedRow[headKey]) !== normalizeIdNumber(localRow[headKey])
    ? [{ local: localRow, row: correctedRow }]
    : []
}

async function applyResidentCorrections(
  tx: Tx,
  { table, headKey = 'certNumId' }: SyncedTable,
  corrections: readonly ResidentCorrection[],
): Promise<void> {
  for (const { local, row } of corrections) {
    // Journals the new ID number. Otherwise, a recovery would restore the row for the former resident.
    journal.appendOp(table, 'update', { id: row.id, [headKey]: row[headKey] })
    // Unsent records of the resident get the corrected ID number and name, too. A shortened or masked ID number is no
    // correction.
    if (
      table === 'profile' &&
      isRightIdCardLength(toText(row.certNumId)) &&
      !haveDifferentResidents(local, row)
    )
      await correctResidentInRecords(tx, local, row, { onlyUnsent: true })
  }
}

/** Returns the versions of a row that were uploaded without getting a reply. */
const getSentVersions = (attempts: readonly UploadAttempt[], row?: LocalRow) =>
  attempts.filter(({ id }) => id === row?.id).map(({ sent }) => sent)

interface MergedBatch {
  decisions: MergeDecision[]
  /** Records that share a row with an earlier one of this batch. They are merged in the next one. */
  waiting: ServerRow[]
  postponed: ServerRow[]
  linked: number
}

async function mergeBatch(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isDeletedOnServer: IsDeletedOnServer,
): Promise<MergedBatch> {
  const attempts = readUnansweredAttempts(entry.table)
  const { find, linked } = await matchRows(tx, entry, records, attempts, isDeletedOnServer)
  const decisions: MergeDecision[] = []
  const waitingRecords: ServerRow[] = []
  const postponedRecords: ServerRow[] = []
  const corrections: ResidentCorrection[] = []
  const usedKeys = new Set<unknown>()
  for (const record of records) {
    const { row, isPostponed } = find(record)
    const keys = [row?.id ?? record, ...getLookupKeys(entry, record).map(({ key }) => key)]
    if (keys.some((key) => usedKeys.has(key))) waitingRecords.push(record)
    else if (isPostponed) postponedRecords.push(record)
    else {
      const decision = decideMerge(entry, record, row, getSentVersions(attempts, row))
      corrections.push(...getResidentCorrections(entry, decision, row))
      decisions.push(decision)
    }
    for (const key of keys) usedKeys.add(key)
  }
  await saveDecisions(tx, entry, decisions)
  await applyResidentCorrections(tx, entry, corrections)
  return { decisions, waiting: waitingRecords, postponed: postponedRecords, linked }
}

async function mergeInBatches(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isDeletedOnServer: IsDeletedOnServer,
) {
  const decisions: MergeDecision[] = []
  const postponedRecords: ServerRow[] = []
  let linkedCount = 0
  await reserveRowIds(tx)
  const remainingRecords = records.map(withDigest)
  while (remainingRecords.length) {
    const mergedBatch = await mergeBatch(
      tx,
      entry,
      remainingRecords.splice(0, MERGE_BATCH_SIZE),
      isDeletedOnServer,
    )
    remainingRecords.unshift(...mergedBatch.waiting)
    decisions.push(...mergedBatch.decisions)
    postponedRecords.push(...mergedBatch.postponed)
    linkedCount += mergedBatch.linked
  }
  return { decisions, postponed: postponedRecords, businessKeyLinked: linkedCount }
}

/** Merges all records or none. `postponed` contains those that can only be merged after the last page. */
export async function mergeSyncRows(
  entry: SyncedTable,
  records: readonly ServerRow[],
  isDeletedOnServer: IsDeletedOnServer = () => false,
): Promise<MergeResult> {
  await backfillSyncItemId(entry)
  const { decisions, postponed, businessKeyLinked } = await runInTransaction((tx) =>
    mergeInBatches(tx, entry, records, isDeletedOnServer),
  )
  const changedRows = getInsertedAndUpdatedRows(decisions)
  if (changedRows.length) logDataOp(entry.table, 'update', changedRows)
  const countOutcome = (wanted: MergeDecision['outcome']) =>
    decisions.filter(({ outcome }) => outcome === wanted).length
  return {
    inserted: countOutcome('inserted'),
    updated: countOutcome('updated'),
    kept: countOutcome('kept'),
    unchanged: countOutcome('unchanged'),
    businessKeyLinked,
    memberShrinkConflicts: decisions.flatMap((one) => ('conflict' in one && one.conflict) || []),
    postponed,
  }
}

/** A record that was requested for one resident or day. */
export interface RequestedRecord {
  record: ServerRow
  /**
   * The rows of that resident or day. The record belongs to the one with its server identifier, or else to the first.
   */
  rows: readonly { id: number; itemId?: unknown }[]
}

export interface MergedRow {
  id: number
  data: string
  /** 1 if the row has unsent changes. */
  isUnsent: number
}

/** Merges all records or none, and returns their rows. */
export const mergeRequestedRecords = (
  entry: SyncedTable,
  requestedRecords: readonly RequestedRecord[],
): Promise<MergedRow[]> =>
  runInTransaction(async (tx) => {
    const records = requestedRecords.map(({ record }) => record)
    if (!records.length) return []
    await reserveRowIds(tx)
    const attempts = readUnansweredAttempts(entry.table)
    const targetRowIds = requestedRecords.map(
      ({ record, rows }) => (rows.find(({ itemId }) => sameVal(itemId, record.itemId)) ?? rows[0])?.id,
    )
    const storedRows = await readLocalRows(tx, entry, records, `id ${IN_LIST_SQL}`, [targetRowIds])
    const decisions = records.map((record, i): MergeDecision => {
      const row = storedRows.find(({ id }) => id === targetRowIds[i])
      // Skips a row that was deleted during the request.
      if (!row && targetRowIds[i]) return { outcome: 'unchanged' }
      // Some servers leave out the identifier when a single resident's records are requested.
      const lacksServerId = isBlank(record.itemId) && !isBlank(row?.itemId)
      const { itemId, data } = lacksServerId
        ? withServerId({ id: 0, data: record.data }, row?.itemId)
        : record
      return decideMerge(
        entry,
        { ...record, itemId, data: String(data) },
        row,
        getSentVersions(attempts, row),
      )
    })
    await saveDecisions(tx, entry, decisions)
    const rowIds = decisions.map((one, i) => ('row' in one && one.row ? one.row.id : targetRowIds[i]))
    return tx.sqlModel<MergedRow>(
      `SELECT id, data, ${buildUnsentCondition(entry)} AS isUnsent FROM ${entry.table} WHERE id ${IN_LIST_SQL} AND ${notDeletedCondition()}`,
      [rowIds],
    )
  })
