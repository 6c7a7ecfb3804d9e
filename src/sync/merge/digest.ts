/**
 * Skips records that haven't changed since the last synchronisation. Each row stores the digest of its record, and a
 * trigger clears it when the row changes. If a downloaded record has the same digest, nothing needs to be read or
 * compared.
 */
import { IN_LIST_SQL } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import type { LocalRowWithStatus, ServerRow, SyncedTable } from './types'

/** Returns a hash of 53 bits, enough to tell all versions of a record apart. */
function hashText(text: string, seed: number): number {
  let evenHash = seed
  let oddHash = ~seed
  for (let i = 0; i < text.length; i += 2) {
    evenHash = Math.imul(evenHash ^ text.charCodeAt(i), 2_654_435_761)
    evenHash ^= evenHash >>> 15
    oddHash = Math.imul(oddHash ^ text.charCodeAt(i + 1), 1_597_334_677)
    oddHash ^= oddHash >>> 15
  }
  return (evenHash & 0x1fffff) * 2 ** 32 + ((evenHash ^ oddHash) >>> 0)
}

/** The digest includes version and time zone, because both can change how a record is converted into a row. */
export const withDigest = (record: ServerRow): ServerRow => ({
  ...record,
  digest: hashText(record.data, platform.runtime.versionCode * 10_000 + new Date().getTimezoneOffset()),
})

/**
 * Maps unchanged records to their rows. Leaves out rows with duplicates, because the digest doesn't show which one to
 * keep.
 */
export async function findUnchangedRows(
  tx: Tx,
  { table, identity: [columns = []] }: SyncedTable,
  records: readonly ServerRow[],
): Promise<ReadonlyMap<ServerRow, LocalRowWithStatus>> {
  const rows = await tx.sqlModel<LocalRowWithStatus>(
    `SELECT id, itemId, digest, 0 AS isChanged, 0 AS isTurnedBack FROM ${table} WHERE ${columns[0]} ${IN_LIST_SQL} AND ${notDeletedCondition()}
     GROUP BY ${columns.join()} HAVING count(*) = 1 AND digest ${IN_LIST_SQL}`,
    [records.map((record) => record[columns[0]!]), records.map(({ digest }) => digest)],
  )
  const rowsByDigest = new Map(rows.map((row) => [row.digest, row]))
  return new Map(
    records.flatMap((record) => {
      const row = rowsByDigest.get(record.digest)
      return row ? [[record, row] as const] : []
    }),
  )
}
