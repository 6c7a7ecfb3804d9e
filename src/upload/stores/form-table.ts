/** Reads table rows for an upload, and stores the server's results in them. */
import { isSameIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { IN_LIST_SQL, inBatches } from '@/database/batches'
import { type BusinessTable, buildTypeCondition } from '@/database/business-tables'
import { findModel, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { countRows, notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildDueVisitCondition, buildMissingRowCondition, buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { mergeRecords, withSentValues } from '@/records/merge'
import { parseRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { haveDifferentResidents } from '@/sync/merge/keys'
import { extractUploadFailMsg, getItemData, isFailItem } from '../results/results'
import type { FailedRow, MatchedResult, RecordStore, UploadKind, UploadRow } from '../types'

/** Small, so that the page stays responsive while results are stored. */
const ROWS_PER_BATCH = 25

export const SUPERSEDED_REASON = '该居民还有一份更新的档案，只上传最新的一份，请清理重复档案'
const DUE_VISIT_REASON = '还没有随访，填写并保存后才能上传'
const SHARED_ID_REASON = '服务器把它与本机的另一条记录当作同一条，请核对并删除其中一条'

/** Combines a row with the server's result. A row that was edited after it was sent keeps its edits and stays unsent. */
function mergeResultIntoRow(kind: UploadKind, row: UploadRow, { result, sent }: MatchedResult): UploadRow {
  const isRefused = isFailItem(result)
  const isUnchanged = row.data === sent.row.data
  const serverValues = kind.takeOver(getItemData(result), sent, isRefused)
  // Some records are sent with the device's row ID, which the server may return.
  if (String(serverValues.id) === String(row.id)) delete serverValues.id
  const serverRecord = withSentValues(serverValues, sent.form)
  // A row that wasn't edited after it was sent takes over the server's record.
  const localRecord = isUnchanged ? serverRecord : parseRecord(row.data)
  const mergedRecord = localRecord && mergeRecords(localRecord, serverRecord, [sent.form])
  const confirmedRecord = kind.confirmed?.(serverRecord) ?? serverRecord
  // Compares with `serverRecord`, too: it may contain an unconfirmed value that the doctor has removed meanwhile, and
  // that the server may have stored.
  const isFullySent = isSameValue(mergedRecord, confirmedRecord) && isSameValue(mergedRecord, serverRecord)
  const { id, data, serverData, reason, uploadStatus, ...otherColumns } = row
  return {
    id,
    ...Object.fromEntries(
      Object.entries(otherColumns).map(([column, storedValue]) => {
        const value = serverValues[column === 'itemId' ? 'id' : column]
        return [column, isBlank(value) ? (storedValue ?? '') : value]
      }),
    ),
    reason: isUnchanged ? (isRefused ? extractUploadFailMsg(result) : '') : reason,
    uploadStatus: isUnchanged ? (isRefused ? '上传失败' : '已上传') : uploadStatus,
    serverData: isRefused ? serverData : isFullySent ? null : JSON.stringify(confirmedRecord),
    data: mergedRecord ? JSON.stringify(mergedRecord) : data,
  }
}

/** Finds rows whose server identifier another row also has. The server would take both for one record. */
export async function findRowsWithSharedId(
  { table, itemId: hasItemId }: BusinessTable,
  type: number | undefined,
  rows: readonly UploadRow[],
  query = sqlModel,
): Promise<UploadRow[]> {
  const rowsWithServerId = hasItemId ? rows.filter(({ itemId }) => !isBlank(itemId)) : []
  if (!rowsWithServerId.length) return []
  const rowsWithSameServerId = await query<UploadRow>(
    `SELECT id, itemId FROM ${table}
     WHERE itemId ${IN_LIST_SQL} AND ${notDeletedCondition()} AND ${buildTypeCondition(type)}`,
    [rowsWithServerId.map(({ itemId }) => itemId)],
  )
  return rowsWithServerId.filter((row) =>
    rowsWithSameServerId.some(({ id, itemId }) => id !== row.id && String(itemId) === String(row.itemId)),
  )
}

/**
 * Returns the ID number of the resident's latest archive, unless the row's ID number was corrected here or the archives
 * are about different residents.
 */
function getLatestIdNumber({ certNumId, data, serverData }: UploadRow, latestArchive?: UploadRow): unknown {
  const [localRecord, lastServerRecord, latestRecord] = [data, serverData ?? data, latestArchive?.data].map(
    parseRecord,
  )
  const isCorrectedLocally = !isSameIdNumber(localRecord?.certNumId, lastServerRecord?.certNumId)
  return !localRecord ||
    !latestRecord ||
    isCorrectedLocally ||
    haveDifferentResidents(localRecord, latestRecord)
    ? certNumId
    : latestRecord.certNumId
}

/**
 * Removes the server identifiers of accepted rows from all other rows, because the server keeps only one record of a
 * resident.
 */
export async function releaseServerIds(
  tx: Tx,
  table: string,
  acceptedRows: readonly UploadRow[],
): Promise<void> {
  const otherRowsWithSameId = await tx.sqlModel<UploadRow>(
    `SELECT id, itemId, certNumId, data, serverData FROM ${table} WHERE itemId ${IN_LIST_SQL} AND id NOT ${IN_LIST_SQL}`,
    [acceptedRows.map(({ itemId }) => itemId), acceptedRows.map(({ id }) => id)],
  )
  const releasedRows = otherRowsWithSameId.map((row) => {
    const form = parseRecord(row.data)
    const acceptedRow = acceptedRows.find(({ itemId }) => String(itemId) === String(row.itemId))
    const certNumId = getLatestIdNumber(row, acceptedRow)
    const data = form ? JSON.stringify({ ...form, certNumId, id: '', versionNo: '' }) : row.data
    return { id: Number(row.id), itemId: null, serverData: null, certNumId, data }
  })
  for (const { id, certNumId } of releasedRows) journal.appendOp(table, 'update', { id, certNumId })
  await updateRowsWithoutJournal(table, releasedRows, tx)
}

/** Matches rows whose resident has a newer record on the server, which an upload would overwrite. */
export const buildSupersededCondition = (table: string, rowAlias: string): string =>
  `EXISTS (
    SELECT 1 FROM ${table} AS newer
    WHERE ${buildResidentCondition(`${rowAlias}.certNumId`, 'newer.certNumId')}
      AND newer.lastTime > ${rowAlias}.lastTime AND ifnull(newer.itemId, '') != '' AND ${notDeletedCondition('newer')}
  )`

export function createFormTableStore(entry: BusinessTable, type?: number): RecordStore {
  const { table, itemId: hasItemId } = entry

  async function writeResults(
    tx: Tx,
    kind: UploadKind,
    results: readonly MatchedResult[],
  ): Promise<FailedRow[]> {
    const resultsById = new Map(results.map((matchedResult) => [matchedResult.sent.id, matchedResult]))
    const columns = ['id', ...(hasItemId ? ['itemId'] : []), ...(kind.columns ?? [])]
    const rows = await tx.sqlModel<UploadRow>(
      `SELECT ${[...columns, 'reason', 'uploadStatus', 'data', 'serverData'].join()} FROM ${table} WHERE id ${IN_LIST_SQL}`,
      [[...resultsById.keys()]],
    )
    const mergedRows = rows.map((row) => mergeResultIntoRow(kind, row, resultsById.get(row.id)!))
    const replacesEarlierRows = ({ id }: UploadRow) =>
      kind.onePerResident && !isFailItem(resultsById.get(id)!.result)
    const acceptedRows = mergedRows.filter((row) => replacesEarlierRows(row) && !isBlank(row.itemId))
    if (acceptedRows.length) await releaseServerIds(tx, table, acceptedRows)
    const rowsWithSharedId = new Set(await findRowsWithSharedId(entry, type, mergedRows, tx.sqlModel))
    // If two rows of one upload get the same identifier, the first one keeps it.
    const usedServerIds = new Set<unknown>()
    for (const row of mergedRows) {
      const serverId = hasItemId ? row.itemId : parseRecord(row.data)?.id
      if (!isBlank(serverId) && usedServerIds.has(String(serverId))) rowsWithSharedId.add(row)
      usedServerIds.add(String(serverId))
    }
    const rowsToWrite = mergedRows.map((row) => {
      if (!rowsWithSharedId.has(row)) return row
      const unmergedRow = rows.find(({ id }) => id === row.id)!
      return { ...unmergedRow, reason: SHARED_ID_REASON }
    })
    // Leaves out the form, which is in the journal since the save. A large upload would overflow the journal's queue.
    for (const { data, serverData, ...others } of rowsToWrite) journal.appendOp(table, 'update', others)
    journal.drainPending()
    await updateRowsWithoutJournal(
      table,
      rowsToWrite.map((row) => ({ ...row, id: Number(row.id) })),
      tx,
    )
    return [...rowsWithSharedId].map(({ id }) => ({
      row: resultsById.get(id)!.sent.row,
      reason: SHARED_ID_REASON,
    }))
  }

  return {
    countWaiting: () =>
      countRows(
        table,
        `${buildUnsentCondition(entry)} AND uploadStatus IS NOT '上传失败' AND ${buildTypeCondition(type)}`,
      ),

    async findRefused() {
      // Leaves out rows that a later synchronisation didn't return: their resident may have moved to a colleague.
      const rows = await sqlModel<{ id: number }>(
        `SELECT id FROM ${table}
         WHERE uploadStatus = '上传失败' AND NOT ${buildMissingRowCondition(entry)} AND ${buildTypeCondition(type)} AND ${notDeletedCondition()}`,
      )
      return rows.map(({ id }) => id)
    },

    async read(ids, { onePerResident }) {
      const rows = await findModel<UploadRow>(table, `id ${IN_LIST_SQL} AND ${notDeletedCondition()}`, [ids])
      const rowsWithSharedId = onePerResident ? [] : await findRowsWithSharedId(entry, type, rows)
      const supersededRows = onePerResident
        ? await sqlModel<UploadRow>(
            `SELECT id FROM ${table} AS one WHERE id ${IN_LIST_SQL} AND ${buildSupersededCondition(table, 'one')}`,
            [ids],
          )
        : []
      const dueVisits = await sqlModel<UploadRow>(
        `SELECT id FROM ${table} WHERE id ${IN_LIST_SQL} AND ${buildDueVisitCondition(entry)}`,
        [ids],
      )
      const holdBackReasons = new Map([
        ...dueVisits.map(({ id }) => [id, DUE_VISIT_REASON] as const),
        ...supersededRows.map(({ id }) => [id, SUPERSEDED_REASON] as const),
        ...rowsWithSharedId.map(({ id }) => [id, SHARED_ID_REASON] as const),
      ])
      return rows.map((row) => ({ row, form: parseRecord(row.data), refusal: holdBackReasons.get(row.id) }))
    },

    setReasons: (rows) =>
      updateRowsWithoutJournal(
        table,
        rows.map(({ row, reason }) => ({ id: Number(row.id), reason })),
      ),

    write: (kind, results) =>
      runInTransaction(async (tx) => {
        const rowsWithSharedId: FailedRow[] = []
        for await (const batch of inBatches(results, ROWS_PER_BATCH)) {
          rowsWithSharedId.push(...(await writeResults(tx, kind, batch)))
        }
        return rowsWithSharedId
      }),
  }
}
