import type { Tx } from './operations'
import type { RowValues } from './schema'
import { runInTransaction } from './write-queue'

/**
 * Gives many rows new values, each its own, or changes none. What it writes can't be recovered: it is for what the
 * server has too, or what the caller journals itself. A doctor's work goes through `editRow`.
 *
 * All rows name the same columns. Answers how many were found. Inside a transaction it works with the operations of
 * that transaction.
 */
export async function updateRowsWithoutJournal<Table extends string>(
  table: Table,
  rows: readonly (RowValues<Table> & { id: number })[],
  tx?: Tx,
): Promise<number> {
  if (!rows[0]) return 0
  if (!tx) return runInTransaction((own) => updateRowsWithoutJournal(table, rows, own))
  const columns = Object.keys(rows[0]).filter((column) => column !== 'id')
  return tx.runMany(
    `UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join()} WHERE id = ?`,
    rows.map((row: Record<string, unknown>) => [...columns, 'id'].map((column) => row[column])),
  )
}
