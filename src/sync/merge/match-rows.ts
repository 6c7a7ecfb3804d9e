/** Finds the stored rows of downloaded records. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank, toRecords } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import { getCaseVariants } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildDueVisitCondition, buildRevertedRowCondition, buildUnsentCondition } from '@/database/unsent'
import { buildDuplicateRanking } from '@/database/upkeep/duplicates'
import { omitServerKeys } from '@/records/merge'
import { parseRecord } from '@/records/stored-record'
import { toColumns } from '../download/to-rows'
import { matchesAttempt, type UploadAttempt } from '../upload-attempts'
import { sameVal } from './compare'
import { findUnchangedRows } from './digest'
import { getKeyWithoutServerId, getLinkKey, getLookupKeys, haveDifferentResidents } from './keys'
import type { IsDeletedOnServer } from './seen-records'
import type { LocalRow, LocalRowWithStatus, ServerRow, SyncedTable } from './types'

interface RowMatch {
  row?: LocalRowWithStatus
  /** Set if the match can only be decided after the last page. */
  isPostponed?: boolean
}

type RowFinder = (record: ServerRow) => RowMatch

/** Reads rows with the same columns as the records. Of several duplicates, the one to keep comes last. */
export const readLocalRows = (
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  condition: string,
  values: unknown[],
): Promise<LocalRowWithStatus[]> =>
  tx.sqlModel<LocalRowWithStatus>(
    `SELECT ${[...new Set(['id', 'reason', 'serverData', ...Object.keys(records[0]!)])].join()},
       ${buildRevertedRowCondition(entry)} AS isTurnedBack, ${buildUnsentCondition(entry)} AND NOT ${buildRevertedRowCondition(entry)} AS isChanged
     FROM ${entry.table} WHERE (${condition}) AND ${notDeletedCondition()}
     ORDER BY ${buildDuplicateRanking(entry).join()}`,
    values,
  )

/** Returns a function that finds the row of a record. Of several duplicates, it finds the one that would be kept. */
async function createRowFinder(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isDeletedOnServer: IsDeletedOnServer,
): Promise<RowFinder> {
  const unchangedRows = await findUnchangedRows(tx, entry, records)
  const changedRecords = records.filter((record) => !unchangedRows.has(record))
  const valuesByColumn: Record<string, unknown[]> = {}
  for (const record of changedRecords) {
    for (const { column } of getLookupKeys(entry, record)) {
      valuesByColumn[column] ??= []
      valuesByColumn[column].push(...getCaseVariants(record[column]))
    }
  }
  const lookupCondition = Object.keys(valuesByColumn)
    .map((column) => `${column} ${IN_LIST_SQL}`)
    .join(' OR ')
  const candidateRows = changedRecords.length
    ? await readLocalRows(tx, entry, changedRecords, lookupCondition, Object.values(valuesByColumn))
    : []
  const rowsByKey = new Map<string, LocalRowWithStatus[]>()
  for (const row of candidateRows) {
    for (const { key } of getLookupKeys(entry, row)) rowsByKey.set(key, [...(rowsByKey.get(key) ?? []), row])
  }
  return (record) => {
    const unchangedRow = unchangedRows.get(record)
    if (unchangedRow) return { row: unchangedRow }
    const [bestMatches, ...otherMatches] = getLookupKeys(entry, record).map(
      ({ key }) => rowsByKey.get(key) ?? [],
    )
    const bestRow = bestMatches?.at(-1)
    if (bestRow) return { row: bestRow }
    // Similar rows match only by another key, such as the head of a household. Such a row belongs to the record if it
    // has no server identifier, or if the server has deleted the record with its identifier.
    const similarRows = otherMatches.flat()
    const row = similarRows.findLast((one) => isBlank(one.itemId) || isDeletedOnServer(one))
    return { row, isPostponed: !row && similarRows.some((one) => isDeletedOnServer(one) === undefined) }
  }
}

/**
 * Gives rows without a server identifier the one of the record with the same resident and day: their upload got no
 * reply, an earlier version didn't store the identifier, or the visit was also entered elsewhere. If two rows match,
 * neither gets it. Returns the number of linked rows.
 */
async function linkRowsByKey(tx: Tx, entry: SyncedTable, records: readonly ServerRow[]): Promise<number> {
  const { linkKey, table } = entry
  const residentColumn = linkKey?.columns[0]
  if (!residentColumn) return 0
  // Skips residents whose rows all have a server identifier, because reading all their visits would take longer than
  // storing them.
  const rowsWithoutServerId = await tx.sqlModel(
    `SELECT ${residentColumn} FROM ${table} WHERE itemId IS NULL OR itemId = ''`,
  )
  const residentIdsToLink = new Set(
    rowsWithoutServerId.map((row) => String(row[residentColumn]).toUpperCase()),
  )
  const linkableRecords = records.filter(
    (record) =>
      record.itemId &&
      residentIdsToLink.has(String(record[residentColumn]).toUpperCase()) &&
      getLinkKey(entry, record),
  )
  if (!linkableRecords.length) return 0

  const columns = ['id', 'itemId', ...linkKey.columns, ...(linkKey.day ? [linkKey.day] : [])]
  const storedRows = await tx.sqlModel<LocalRow>(
    `SELECT ${columns.join()} FROM ${table} WHERE ${residentColumn} ${IN_LIST_SQL} AND ${notDeletedCondition()}`,
    [linkableRecords.flatMap((record) => getCaseVariants(record[residentColumn]))],
  )
  const rowsByKey = new Map<string | undefined, LocalRow[]>()
  for (const row of storedRows) {
    const key = getLinkKey(entry, row)
    rowsByKey.set(key, [...(rowsByKey.get(key) ?? []), row])
  }
  const linkedRows = linkableRecords.flatMap((record) => {
    const [matchingRow, secondMatch] = rowsByKey.get(getLinkKey(entry, record)) ?? []
    if (!matchingRow || secondMatch || !isBlank(matchingRow.itemId)) return []
    // Marks the row as linked, so that a second visit of that day isn't linked to it, too.
    matchingRow.itemId = record.itemId
    return [{ id: matchingRow.id, itemId: record.itemId }]
  })
  return updateRowsWithoutJournal(table, linkedRows, tx)
}

/** Stores server identifiers by row ID, and returns the number of rows. */
const saveServerIds = (tx: Tx, table: SyncedTable['table'], serverIdByRowId: ReadonlyMap<number, unknown>) =>
  updateRowsWithoutJournal(
    table,
    [...serverIdByRowId].map(([id, itemId]) => ({ id, itemId })),
    tx,
  )

const getMemberIdNumbers = (household: unknown): string[] =>
  toRecords(parseRecord(household)?.familyMemberList).map(({ certNumId }) => normalizeIdNumber(certNumId))

/**
 * Links households that the server has created for the head of a new archive. The head may have changed on this device
 * since, so the household is found by its members.
 */
async function linkHouseholds(
  tx: Tx,
  { table }: SyncedTable,
  records: readonly ServerRow[],
): Promise<number> {
  const rowsWithoutServerId = await tx.sqlModel<{ id: number; data: string }>(
    `SELECT id, data FROM ${table} WHERE (itemId IS NULL OR itemId = '') AND ${notDeletedCondition()}`,
  )
  const households = rowsWithoutServerId.map(({ id, data }) => ({
    id,
    memberIdNumbers: getMemberIdNumbers(data),
  }))
  const serverIdByRowId = new Map<number, unknown>()
  for (const { headCertNum, data, itemId } of records) {
    const headIdNumber = normalizeIdNumber(headCertNum)
    const [household, secondMatch] = households.filter(
      ({ memberIdNumbers }) => headIdNumber && memberIdNumbers.includes(headIdNumber),
    )
    if (!household || secondMatch || serverIdByRowId.has(household.id)) continue
    if (getMemberIdNumbers(data).every((number) => household.memberIdNumbers.includes(number)))
      serverIdByRowId.set(household.id, itemId)
  }
  return saveServerIds(tx, table, serverIdByRowId)
}

/**
 * Links rows whose upload got no reply to the records that match what was sent, even if day or resident have changed
 * here since. Due visits, which earlier versions uploaded by mistake, are left out: the downloaded visit replaces them.
 */
async function linkUnansweredUploads(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  attempts: readonly UploadAttempt[],
): Promise<number> {
  if (!attempts.length) return 0
  const { table } = entry
  const rowsWithoutServerId = await tx.sqlModel<LocalRow>(
    `SELECT * FROM ${table}
     WHERE id ${IN_LIST_SQL} AND ifnull(itemId, '') = '' AND NOT ${buildDueVisitCondition(entry)} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id)],
  )
  const attemptsWithKeys = attempts.flatMap((attempt) => {
    const row = rowsWithoutServerId.find(({ id }) => id === attempt.id)
    return row
      ? { attempt, key: getKeyWithoutServerId(entry, { ...row, ...toColumns(table, attempt.sent) }) }
      : []
  })
  const serverIdByRowId = new Map<number, unknown>()
  for (const record of records) {
    if (isBlank(record.itemId)) continue
    const recordKey = getKeyWithoutServerId(entry, record)
    const serverRecord = parseRecord(record.data) ?? {}
    const matchingAttempt = attemptsWithKeys.find(
      ({ attempt, key }) =>
        key === recordKey && !serverIdByRowId.has(attempt.id) && matchesAttempt(attempt, serverRecord),
    )
    if (matchingAttempt) serverIdByRowId.set(matchingAttempt.attempt.id, record.itemId)
  }
  return saveServerIds(tx, table, serverIdByRowId)
}

/**
 * Detaches rows with unsent changes if the server has reassigned their record to another resident. The changes stay with
 * the former resident, as a new record. Returns the number of detached rows.
 */
function detachReassignedRows(
  tx: Tx,
  { table }: SyncedTable,
  records: readonly ServerRow[],
  findMatch: RowFinder,
): Promise<number> {
  const detachedRows = records.flatMap((record) => {
    const { row } = findMatch(record)
    if (!row?.isChanged || !haveDifferentResidents(row, record)) return []
    const [localRecord, lastServerRecord] = [parseRecord(row.data), parseRecord(row.serverData)]
    // If the last server record was already about the other resident, the resident was corrected on this device.
    const wasReassigned =
      lastServerRecord && haveDifferentResidents(toColumns(table, lastServerRecord), record)
    if (!localRecord || !wasReassigned) return []
    const data = JSON.stringify(omitServerKeys(localRecord))
    return { id: row.id, itemId: null, uploadStatus: '未上传', data, serverData: null }
  })
  return updateRowsWithoutJournal(table, detachedRows, tx)
}

/** Links rows to their records. Returns the function that finds them, and the number of rows that were newly linked. */
export async function matchRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  attempts: readonly UploadAttempt[],
  isDeletedOnServer: IsDeletedOnServer,
): Promise<{ find: RowFinder; linked: number }> {
  const createFinder = () => createRowFinder(tx, entry, records, isDeletedOnServer)
  let findMatch = await createFinder()
  if (await detachReassignedRows(tx, entry, records, findMatch)) findMatch = await createFinder()
  const isLinked = (record: ServerRow) => sameVal(findMatch(record).row?.itemId, record.itemId)
  const linkedUploadCount = await linkUnansweredUploads(
    tx,
    entry,
    records.filter((record) => !isLinked(record)),
    attempts,
  )
  if (linkedUploadCount) findMatch = await createFinder()
  const unmatchedRecords = records.filter((record) => !findMatch(record).row)
  const linkSimilarRows = entry.headKey ? linkHouseholds : linkRowsByKey
  const linkedRowCount = unmatchedRecords.length ? await linkSimilarRows(tx, entry, unmatchedRecords) : 0
  return {
    find: linkedRowCount ? await createFinder() : findMatch,
    linked: linkedUploadCount + linkedRowCount,
  }
}
