/** Lays downloaded records over the stored rows. What was changed here and not sent yet always stays. */
import { isRightIdCardLength, normalizeIdNumber } from '@/common/id-card'
import { isBlank, toText } from '@/common/values'
import { deleteFulfilledDueVisits } from '@/database/awaited-visits'
import { IN_LIST } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { journal, logDataOp } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { reserveRowIds } from '@/database/row-ids'
import { model } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { correctResidentInRecords } from '@/records/correct-person'
import { readUnansweredAttempts, type UploadAttempt } from '../unanswered'
import { sameVal } from './compare'
import { withDigest } from './digest'
import { backfillSyncItemId } from './item-ids'
import { getLookupKeys, isAboutOtherResidents } from './keys'
import { findRows, readRows } from './lookups'
import type { IsDeletedOnServer } from './seen'
import { assignServerId, decideMerge, type MergeDecision } from './settle'
import type { LocalRow, MergeResult, ServerRow, SyncedTable } from './types'

/** Few enough for one statement, and the screen answers between two chunks. */
const CHUNK_SIZE = 200

/** New rows are added. Stored ones become what came, with nothing left of what they were. */
async function storeRows(tx: Tx, table: BusinessTableName, rows: readonly LocalRow[]): Promise<void> {
  if (!rows[0]) return
  const columns = Object.keys(rows[0])
  const places = `(${columns.map(() => '?').join()})`
  const changes = Object.keys(model[table]).flatMap((column) =>
    column === 'id' ? [] : [`${column} = excluded.${column}`],
  )
  await tx.execSql(
    `INSERT INTO ${table} (${columns.join()}) VALUES ${rows.map(() => places).join()}
     ON CONFLICT (id) DO UPDATE SET ${changes.join()}`,
    rows.flatMap((row) => columns.map((column) => row[column])),
  )
}

const rowsOf = (decisions: readonly MergeDecision[], ...outcomes: MergeDecision['outcome'][]) =>
  decisions.flatMap((one) => (outcomes.includes(one.outcome) && 'row' in one && one.row) || [])

const writtenRows = (decisions: readonly MergeDecision[]) => rowsOf(decisions, 'inserted', 'updated')

async function write(
  tx: Tx,
  { table, linkKey }: SyncedTable,
  decisions: readonly MergeDecision[],
): Promise<void> {
  await storeRows(tx, table, writtenRows(decisions))
  // What the doctor wrote in these is in the journal since it was saved.
  await updateRowsWithoutJournal(table, rowsOf(decisions, 'kept'), tx)
  await updateRowsWithoutJournal(table, rowsOf(decisions, 'unchanged'), tx)
  if (linkKey?.day) await deleteFulfilledDueVisits(tx)
}

/** A stored row, and how it reads once it has another ID number, or an archive another name. */
interface Corrected {
  local: LocalRow
  row: LocalRow
}

function findCorrected(
  { table, headKey = 'certNumId' }: SyncedTable,
  decision: MergeDecision,
  local?: LocalRow,
): Corrected[] {
  const row = 'row' in decision ? decision.row : undefined
  if (!row || !local || !(headKey in row)) return []
  const isRenamed = table === 'profile' && toText(row.residentName) !== toText(local.residentName)
  return isRenamed || normalizeIdNumber(row[headKey]) !== normalizeIdNumber(local[headKey])
    ? [{ local, row }]
    : []
}

async function followCorrections(
  tx: Tx,
  { table, headKey = 'certNumId' }: SyncedTable,
  corrected: readonly Corrected[],
): Promise<void> {
  for (const { local, row } of corrected) {
    // A recovery knows rows by whose they are, and would bring this one back for the person whose it was.
    journal.appendOp(table, 'update', { id: row.id, [headKey]: row[headKey] })
    // What waits for its upload would go up under the number or name that a colleague has corrected. A number that is
    // cut short or hidden behind asterisks is no correction.
    if (
      table === 'profile' &&
      isRightIdCardLength(toText(row.certNumId)) &&
      !isAboutOtherResidents(local, row)
    )
      await correctResidentInRecords(tx, local, row, { onlyUnsent: true })
  }
}

/** How a row may have reached the server without an answer. */
const sentAs = (attempts: readonly UploadAttempt[], row?: LocalRow) =>
  attempts.filter(({ id }) => id === row?.id).map(({ sent }) => sent)

interface MergedChunk {
  decisions: MergeDecision[]
  /** They share a row with an earlier one, and have to find what that one has made of it. */
  waiting: ServerRow[]
  open: ServerRow[]
  linked: number
}

async function mergeChunk(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isGone: IsDeletedOnServer,
): Promise<MergedChunk> {
  const attempts = readUnansweredAttempts(entry.table)
  const { find, linked } = await findRows(tx, entry, records, attempts, isGone)
  const decisions: MergeDecision[] = []
  const waiting: ServerRow[] = []
  const open: ServerRow[] = []
  const corrected: Corrected[] = []
  const taken = new Set<unknown>()
  for (const record of records) {
    const { row, isOpen } = find(record)
    const marks = [row?.id ?? record, ...getLookupKeys(entry, record).map(({ key }) => key)]
    if (marks.some((mark) => taken.has(mark))) waiting.push(record)
    else if (isOpen) open.push(record)
    else {
      const decision = decideMerge(entry, record, row, sentAs(attempts, row))
      corrected.push(...findCorrected(entry, decision, row))
      decisions.push(decision)
    }
    for (const mark of marks) taken.add(mark)
  }
  await write(tx, entry, decisions)
  await followCorrections(tx, entry, corrected)
  return { decisions, waiting, open, linked }
}

async function mergeAll(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isGone: IsDeletedOnServer,
) {
  const decisions: MergeDecision[] = []
  const open: ServerRow[] = []
  let businessKeyLinked = 0
  await reserveRowIds(tx)
  const left = records.map(withDigest)
  while (left.length) {
    const merged = await mergeChunk(tx, entry, left.splice(0, CHUNK_SIZE), isGone)
    left.unshift(...merged.waiting)
    decisions.push(...merged.decisions)
    open.push(...merged.open)
    businessKeyLinked += merged.linked
  }
  return { decisions, open, businessKeyLinked }
}

/** All records are merged or none, but for those that stay open until more is known. */
export async function mergeSyncRows(
  entry: SyncedTable,
  records: readonly ServerRow[],
  isGone: IsDeletedOnServer = () => false,
): Promise<MergeResult> {
  await backfillSyncItemId(entry)
  const { decisions, open, businessKeyLinked } = await runInTransaction((tx) =>
    mergeAll(tx, entry, records, isGone),
  )
  const written = writtenRows(decisions)
  if (written.length) logDataOp(entry.table, 'update', written)
  const count = (wanted: MergeDecision['outcome']) =>
    decisions.filter(({ outcome }) => outcome === wanted).length
  return {
    inserted: count('inserted'),
    updated: count('updated'),
    kept: count('kept'),
    unchanged: count('unchanged'),
    businessKeyLinked,
    memberShrinkConflicts: decisions.flatMap((one) => ('conflict' in one && one.conflict) || []),
    open,
  }
}

/** A record that was asked for by its person or day. */
export interface Asked {
  record: ServerRow
  /** The rows of that person or day. The one with the record's identifier is it, else the first. */
  rows: readonly { id: number; itemId?: unknown }[]
}

export interface MergedRow {
  id: number
  data: string
  /** 1 when it holds something that wasn't sent. */
  isUnsent: number
}

/** All records are merged or none. Answers their rows. */
export const mergeRequestedRecords = (entry: SyncedTable, asked: readonly Asked[]): Promise<MergedRow[]> =>
  runInTransaction(async (tx) => {
    const records = asked.map(({ record }) => record)
    if (!records.length) return []
    await reserveRowIds(tx)
    const attempts = readUnansweredAttempts(entry.table)
    const ids = asked.map(
      ({ record, rows }) => (rows.find(({ itemId }) => sameVal(itemId, record.itemId)) ?? rows[0])?.id,
    )
    const known = await readRows(tx, entry, records, `id ${IN_LIST}`, [ids])
    const decisions = records.map((record, i): MergeDecision => {
      const row = known.find(({ id }) => id === ids[i])
      // Deleted while the server was asked.
      if (!row && ids[i]) return { outcome: 'unchanged' }
      // Whoever is asked for a person may leave out what it calls the record.
      const isNameless = isBlank(record.itemId) && !isBlank(row?.itemId)
      const { itemId, data } = isNameless ? assignServerId({ id: 0, data: record.data }, row?.itemId) : record
      return decideMerge(entry, { ...record, itemId, data: String(data) }, row, sentAs(attempts, row))
    })
    await write(tx, entry, decisions)
    const written = decisions.map((one, i) => ('row' in one && one.row ? one.row.id : ids[i]))
    return tx.sqlModel<MergedRow>(
      `SELECT id, data, ${buildUnsentCondition(entry)} AS isUnsent FROM ${entry.table} WHERE id ${IN_LIST} AND ${notDeletedCondition()}`,
      [written],
    )
  })
