/** Reads the rows of a table for an upload, and brings the server's answers into them. */
import { isSameIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import { type BusinessTable, buildTypeCondition } from '@/database/business-tables'
import { findModel, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { buildResidentCondition } from '@/database/residents'
import { countRows, notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildDueVisitCondition, buildMissingRowCondition, buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { completeServerRecord, mergeRecords } from '@/records/join'
import { parseRecord } from '@/records/stored'
import { isSameValue } from '@/records/versions'
import { isAboutOtherResidents } from '@/sync/merge/keys'
import { extractUploadFailMsg, getItemData, isFailItem } from '../answers/results'
import type { FailedRow, MatchedResult, RecordStore, UploadKind, UploadRow } from '../types'

/** The screen answers between two chunks. */
const CHUNK_SIZE = 25

export const SUPERSEDED_REASON = '该居民还有一份更新的档案，只上传最新的一份，请清理重复档案'
const NOT_MADE = '还没有随访，填写并保存后才能上传'
const SHARED_IDENTIFIER = '服务器把它与本机的另一条记录当作同一条，请核对并删除其中一条'

/** A row as the answer leaves it. One that was changed since it was sent keeps the changes and is still to be sent. */
function mergeAnswer(kind: UploadKind, row: UploadRow, { result, sent }: MatchedResult): UploadRow {
  const isRefused = isFailItem(result)
  const isUnchanged = row.data === sent.row.data
  const given = kind.takeOver(getItemData(result), sent, isRefused)
  // The device's own identifier goes along with some records, and may come back.
  if (String(given.id) === String(row.id)) delete given.id
  const answered = completeServerRecord(given, sent.form)
  const form = isUnchanged ? answered : parseRecord(row.data)
  const joined = form && mergeRecords(form, answered, [sent.form])
  const confirmed = kind.confirmed?.(answered) ?? answered
  // What was removed here since it was sent is still there, whether that is confirmed or not.
  const hasAll = isSameValue(joined, confirmed) && isSameValue(joined, answered)
  const { id, data, serverData, reason, uploadStatus, ...columns } = row
  return {
    id,
    ...Object.fromEntries(
      Object.entries(columns).map(([column, known]) => {
        const value = given[column === 'itemId' ? 'id' : column]
        return [column, isBlank(value) ? (known ?? '') : value]
      }),
    ),
    reason: isUnchanged ? (isRefused ? extractUploadFailMsg(result) : '') : reason,
    uploadStatus: isUnchanged ? (isRefused ? '上传失败' : '已上传') : uploadStatus,
    serverData: isRefused ? serverData : hasAll ? null : JSON.stringify(confirmed),
    data: joined ? JSON.stringify(joined) : data,
  }
}

/** Of the rows those whose identifier another one has: the server would take both for one record. */
export async function findRowsWithSharedId(
  { table, itemId: hasItemId }: BusinessTable,
  type: number | undefined,
  rows: readonly UploadRow[],
  query = sqlModel,
): Promise<UploadRow[]> {
  const named = hasItemId ? rows.filter(({ itemId }) => !isBlank(itemId)) : []
  if (!named.length) return []
  const owners = await query<UploadRow>(
    `SELECT id, itemId FROM ${table}
     WHERE itemId ${IN_LIST} AND ${notDeletedCondition()} AND ${buildTypeCondition(type)}`,
    [named.map(({ itemId }) => itemId)],
  )
  return named.filter((row) =>
    owners.some(({ id, itemId }) => id !== row.id && String(itemId) === String(row.itemId)),
  )
}

/** Whose number was corrected elsewhere is still the same person, here too. */
function latestNumber({ certNumId, data, serverData }: UploadRow, latest?: UploadRow): unknown {
  const [form, known, theirs] = [data, serverData ?? data, latest?.data].map(parseRecord)
  const isCorrectedHere = !isSameIdNumber(form?.certNumId, known?.certNumId)
  return !form || !theirs || isCorrectedHere || isAboutOtherResidents(form, theirs)
    ? certNumId
    : theirs.certNumId
}

/** The server keeps one record a resident. It is the one that was taken last, so earlier ones lose its identifier. */
export async function releaseIdentifiers(tx: Tx, table: string, taken: readonly UploadRow[]): Promise<void> {
  const former = await tx.sqlModel<UploadRow>(
    `SELECT id, itemId, certNumId, data, serverData FROM ${table} WHERE itemId ${IN_LIST} AND id NOT ${IN_LIST}`,
    [taken.map(({ itemId }) => itemId), taken.map(({ id }) => id)],
  )
  const released = former.map((row) => {
    const form = parseRecord(row.data)
    const latest = taken.find(({ itemId }) => String(itemId) === String(row.itemId))
    const certNumId = latestNumber(row, latest)
    const data = form ? JSON.stringify({ ...form, certNumId, id: '', versionNo: '' }) : row.data
    return { id: Number(row.id), itemId: null, serverData: null, certNumId, data }
  })
  for (const { id, certNumId } of released) journal.appendOp(table, 'update', { id, certNumId })
  await updateRowsWithoutJournal(table, released, tx)
}

/** The server has a newer record of the same resident, which this one would replace there. */
export const buildSupersededCondition = (table: string, row: string): string =>
  `EXISTS (
    SELECT 1 FROM ${table} AS newer
    WHERE ${buildResidentCondition(`${row}.certNumId`, 'newer.certNumId')}
      AND newer.lastTime > ${row}.lastTime AND ifnull(newer.itemId, '') != '' AND ${notDeletedCondition('newer')}
  )`

export function createFormTableStore(entry: BusinessTable, type?: number): RecordStore {
  const { table, itemId: hasItemId } = entry

  async function writeAnswers(
    tx: Tx,
    kind: UploadKind,
    answers: readonly MatchedResult[],
  ): Promise<FailedRow[]> {
    const byId = new Map(answers.map((answer) => [answer.sent.id, answer]))
    const columns = ['id', ...(hasItemId ? ['itemId'] : []), ...(kind.columns ?? [])]
    const rows = await tx.sqlModel<UploadRow>(
      `SELECT ${[...columns, 'reason', 'uploadStatus', 'data', 'serverData'].join()} FROM ${table} WHERE id ${IN_LIST}`,
      [[...byId.keys()]],
    )
    const merged = rows.map((row) => mergeAnswer(kind, row, byId.get(row.id)!))
    const isTaken = ({ id }: UploadRow) => kind.onePerResident && !isFailItem(byId.get(id)!.result)
    const taken = merged.filter((row) => isTaken(row) && !isBlank(row.itemId))
    if (taken.length) await releaseIdentifiers(tx, table, taken)
    const sharing = new Set(await findRowsWithSharedId(entry, type, merged, tx.sqlModel))
    // Of two that were sent together, the first one keeps the identifier.
    const given = new Set<unknown>()
    for (const row of merged) {
      const identifier = hasItemId ? row.itemId : parseRecord(row.data)?.id
      if (!isBlank(identifier) && given.has(String(identifier))) sharing.add(row)
      given.add(String(identifier))
    }
    const written = merged.map((row) => {
      if (!sharing.has(row)) return row
      const former = rows.find(({ id }) => id === row.id)!
      return { ...former, reason: SHARED_IDENTIFIER }
    })
    // The form is in the journal since it was saved. A large upload would overflow what waits to be written there.
    for (const { data, serverData, ...others } of written) journal.appendOp(table, 'update', others)
    journal.drainPending()
    await updateRowsWithoutJournal(
      table,
      written.map((row) => ({ ...row, id: Number(row.id) })),
      tx,
    )
    return [...sharing].map(({ id }) => ({ row: byId.get(id)!.sent.row, reason: SHARED_IDENTIFIER }))
  }

  return {
    countWaiting: () =>
      countRows(
        table,
        `${buildUnsentCondition(entry)} AND uploadStatus IS NOT '上传失败' AND ${buildTypeCondition(type)}`,
      ),

    async findRefused() {
      // Of whom a synchronisation has missed since, the resident may have moved to a colleague.
      const rows = await sqlModel<{ id: number }>(
        `SELECT id FROM ${table}
         WHERE uploadStatus = '上传失败' AND NOT ${buildMissingRowCondition(entry)} AND ${buildTypeCondition(type)} AND ${notDeletedCondition()}`,
      )
      return rows.map(({ id }) => id)
    },

    async read(ids, { onePerResident }) {
      const rows = await findModel<UploadRow>(table, `id ${IN_LIST} AND ${notDeletedCondition()}`, [ids])
      const sharing = onePerResident ? [] : await findRowsWithSharedId(entry, type, rows)
      const superseded = onePerResident
        ? await sqlModel<UploadRow>(
            `SELECT id FROM ${table} AS one WHERE id ${IN_LIST} AND ${buildSupersededCondition(table, 'one')}`,
            [ids],
          )
        : []
      const awaited = await sqlModel<UploadRow>(
        `SELECT id FROM ${table} WHERE id ${IN_LIST} AND ${buildDueVisitCondition(entry)}`,
        [ids],
      )
      const refusals = new Map([
        ...awaited.map(({ id }) => [id, NOT_MADE] as const),
        ...superseded.map(({ id }) => [id, SUPERSEDED_REASON] as const),
        ...sharing.map(({ id }) => [id, SHARED_IDENTIFIER] as const),
      ])
      return rows.map((row) => ({ row, form: parseRecord(row.data), refusal: refusals.get(row.id) }))
    },

    setReasons: (rows) =>
      updateRowsWithoutJournal(
        table,
        rows.map(({ row, reason }) => ({ id: Number(row.id), reason })),
      ),

    write: (kind, answers) =>
      runInTransaction(async (tx) => {
        const failed: FailedRow[] = []
        for await (const chunk of inBatches(answers, CHUNK_SIZE)) {
          failed.push(...(await writeAnswers(tx, kind, chunk)))
        }
        return failed
      }),
  }
}
