import type { Tx } from './operations'
import type { RowValues } from './schema'
import { runInTransaction } from './write-queue'

/**
 * Writes different values to many rows, or changes none of them. A recovery can't restore these changes, so use it only
 * for data that the server has or that the caller journals. Write a doctor's changes with `editRow`.
 *
 * All rows need the same columns. Returns the number of changed rows. In a transaction, pass its `tx`.
 */
export async function updateRowsWithoutJournal<Table extends string>(
  table: Table,
  rows: readonly (RowValues<Table> & { id: number })[],
  tx?: Tx,
): Promise<number> {
  if (!rows[0]) return 0
  if (!tx) return runInTransaction((newTx) => updateRowsWithoutJournal(table, rows, newTx))
  const columns = Object.keys(rows[0]).filter((column) => column !== 'id')
  return tx.runMany(
    `UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join()} WHERE id = ?`,
    rows.map((row: Record<string, unknown>) => [...columns, 'id'].map((column) => row[column])),
  )
}
