/** Lays downloaded records over the stored rows. What was changed here and not sent yet always stays. */
import { inBatches } from '@/database/batches'
import type { BusinessTableName } from '@/database/business-tables'
import { logDataOp } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { reserveRowIds } from '@/database/row-ids'
import { model } from '@/database/schema'
import { updateRows } from '@/database/update-rows'
import { runInTransaction } from '@/database/write-queue'
import { identityOf, linkKeyOf } from './keys'
import { findKnownRows, findUnconfirmedRows, indexKeys, type LocalRows } from './lookups'
import { settle } from './settle'
import type { LocalRow, MergeResult, ServerRow, SyncedTable } from './types'

/** The screen answers between two chunks. */
const CHUNK_SIZE = 25

/** Gives stored rows that the server never confirmed the identifier of the record that they are. */
async function linkRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  known: LocalRows,
): Promise<number> {
  const unknown = records.filter((record) => record.itemId && !known.has(identityOf(entry, record)))
  const unconfirmed = await findUnconfirmedRows(tx, entry, unknown)
  const linked = unknown.flatMap((record) => {
    const linkKey = linkKeyOf(entry, record) ?? ''
    const row = unconfirmed.get(linkKey)
    if (!row) return []
    unconfirmed.delete(linkKey)
    known.set(identityOf(entry, record), row)
    return [{ id: row.id, itemId: record.itemId }]
  })
  return updateRows(entry.table, linked, tx)
}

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

/** These hold what the server returned, although they counted as not sent. */
const confirmRows = (tx: Tx, { table, hasRevertMark }: SyncedTable, ids: readonly number[]) =>
  updateRows(
    table,
    ids.map((id) => ({
      id,
      uploadStatus: '已上传',
      reason: '',
      ...(hasRevertMark && { syncOrphanRevertedToNotUploadedAt: null }),
    })),
    tx,
  )

async function mergePage(tx: Tx, entry: SyncedTable, records: readonly ServerRow[]) {
  const counts = { inserted: 0, updated: 0, kept: 0, unchanged: 0, businessKeyLinked: 0 }
  const result: MergeResult = { ...counts, memberShrinkConflicts: [] }
  let known: LocalRows = new Map()
  const written: LocalRows = new Map()
  const confirmed: number[] = []

  await reserveRowIds(tx)
  for await (const chunk of inBatches(records, CHUNK_SIZE)) {
    // What the page itself has changed is newer than what is stored.
    known = new Map([...(await findKnownRows(tx, entry, chunk)), ...known])
    result.businessKeyLinked += await linkRows(tx, entry, chunk, known)
    for (const record of chunk) {
      const identity = identityOf(entry, record)
      const decision = settle(entry, record, known.get(identity))
      result[decision.outcome]++
      if (decision.outcome === 'kept') {
        if (decision.confirmed) confirmed.push(decision.confirmed)
        if (decision.conflict) result.memberShrinkConflicts.push(decision.conflict)
      } else if (decision.outcome !== 'unchanged') {
        written.set(identity, decision.row)
        known.set(identity, decision.row)
      }
    }
  }
  await storeRows(tx, entry.table, [...written.values()])
  await confirmRows(tx, entry, confirmed)
  return { result, written: [...written.values()] }
}

/** A page is merged as a whole or not at all. */
export async function mergeSyncRows(entry: SyncedTable, records: readonly ServerRow[]): Promise<MergeResult> {
  const { result, written } = await runInTransaction(async (tx) => {
    if (records.length) await indexKeys(tx, entry)
    return mergePage(tx, entry, records)
  })
  if (written.length) logDataOp(entry.table, 'update', written)
  return result
}
