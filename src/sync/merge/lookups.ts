/** Finds the stored rows that downloaded records may belong to. */
import { IN_LIST } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { isEmpty } from './compare'
import { identitiesOf, linkKeyOf } from './keys'
import type { LocalRow, ServerRow, SyncedTable } from './types'

/** Without indexes every look-up would read the whole table. */
export async function indexKeys(tx: Tx, { table, identity, linkKey }: SyncedTable): Promise<void> {
  const keys = linkKey ? [...identity, linkKey.columns.slice(0, 1)] : identity
  for (const columns of keys) {
    await tx.execSql(
      `CREATE INDEX IF NOT EXISTS ${table}_${columns.join('_')} ON ${table} (${columns.join()})`,
    )
  }
}

/** An ID number may end in a small or a capital letter. */
const spellings = (value: unknown) => [value, String(value).toUpperCase(), String(value).toLowerCase()]

/** By a key of theirs. */
export type LocalRows = Map<string, LocalRow>

/** By their identity. Of several rows with the same one the latest counts. */
export async function findKnownRows(
  tx: Tx,
  entry: SyncedTable,
  rows: readonly ServerRow[],
): Promise<LocalRows> {
  const wanted = new Map<string, unknown[]>()
  for (const row of rows) {
    const { column } = identitiesOf(entry, row)[0]!
    wanted.set(column, [...(wanted.get(column) ?? []), ...spellings(row[column])])
  }
  const found = await tx.sqlModel<LocalRow>(
    `SELECT id, ${Object.keys(rows[0]!).join()} FROM ${entry.table}
     WHERE (${[...wanted.keys()].map((column) => `${column} ${IN_LIST}`).join(' OR ')})
       AND ${notDeletedCondition()}
     ORDER BY id`,
    [...wanted.values()],
  )
  return new Map(found.flatMap((row) => identitiesOf(entry, row).map(({ key }) => [key, row])))
}

/**
 * Rows without a server identifier, by what ties them to a record: the answer to their upload was lost, or the same
 * visit was entered elsewhere too. Where two stored rows would fit, neither is taken.
 */
export async function findUnconfirmedRows(
  tx: Tx,
  entry: SyncedTable,
  rows: readonly ServerRow[],
): Promise<LocalRows> {
  const { linkKey, table } = entry
  const owner = linkKey?.columns[0]
  const owners = rows.filter((row) => linkKeyOf(entry, row)).map((row) => row[owner!])
  if (!linkKey || !owners.length) return new Map()

  const columns = ['id', 'itemId', 'uploadStatus', ...linkKey.columns, ...(linkKey.day ? [linkKey.day] : [])]
  const found = await tx.sqlModel<LocalRow>(
    `SELECT ${columns.join()} FROM ${table} WHERE ${owner} ${IN_LIST} AND ${notDeletedCondition()}`,
    [owners.flatMap(spellings)],
  )
  const fitting = new Map<string, LocalRow[]>()
  for (const row of found) {
    const key = linkKeyOf(entry, row)
    if (key) fitting.set(key, [...(fitting.get(key) ?? []), row])
  }
  return new Map(
    [...fitting].flatMap(([key, [row, another]]) =>
      row && !another && row.uploadStatus !== '已上传' && isEmpty(row.itemId) ? [[key, row]] : [],
    ),
  )
}
