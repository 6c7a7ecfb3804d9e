/**
 * Most records of a synchronisation are as they were the last time. Each row keeps a number that tells what its record
 * was like, and the database forgets it with any other change of the row. While record and row have the same number,
 * nothing of them needs to be read or compared.
 */
import { IN_LIST } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import type { LocalRowWithStatus, ServerRow, SyncedTable } from './types'

/** Of 53 bits: that two versions of a record have the same by accident doesn't occur. */
function hash(text: string, seed: number): number {
  let one = seed
  let other = ~seed
  for (let i = 0; i < text.length; i += 2) {
    one = Math.imul(one ^ text.charCodeAt(i), 2_654_435_761)
    one ^= one >>> 15
    other = Math.imul(other ^ text.charCodeAt(i + 1), 1_597_334_677)
    other ^= other >>> 15
  }
  return (one & 0x1fffff) * 2 ** 32 + ((one ^ other) >>> 0)
}

/**
 * Another version of the application may read records in another way, and so does a device whose time zone was put
 * right, so their numbers are others.
 */
export const withDigest = (record: ServerRow): ServerRow => ({
  ...record,
  digest: hash(record.data, platform.runtime.versionCode * 10_000 + new Date().getTimezoneOffset()),
})

/** The rows of records that nothing has changed, by record. Of several copies it takes more to tell which one counts. */
export async function findUnchanged(
  tx: Tx,
  { table, identity: [columns = []] }: SyncedTable,
  records: readonly ServerRow[],
): Promise<ReadonlyMap<ServerRow, LocalRowWithStatus>> {
  const rows = await tx.sqlModel<LocalRowWithStatus>(
    `SELECT id, itemId, digest, 0 AS isChanged, 0 AS isTurnedBack FROM ${table} WHERE ${columns[0]} ${IN_LIST} AND ${notDeletedCondition()}
     GROUP BY ${columns.join()} HAVING count(*) = 1 AND digest ${IN_LIST}`,
    [records.map((record) => record[columns[0]!]), records.map(({ digest }) => digest)],
  )
  const byDigest = new Map(rows.map((row) => [row.digest, row]))
  return new Map(
    records.flatMap((record) => {
      const row = byDigest.get(record.digest)
      return row ? [[record, row] as const] : []
    }),
  )
}
