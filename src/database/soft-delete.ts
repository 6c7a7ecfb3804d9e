/** Rows that a person deletes stay in their table, marked and hidden, until they are purged or brought back. */
import { getLatestKnownTime } from '@/common/row-id'
import { recordSoftDeleteAudit } from './audit/operations'
import type { BusinessTableName } from './business-tables'
import { editModel, sqlModel } from './connection'
import type { SqlParameters, Tx } from './operations'

/** Why rows were deleted and whose they were; kept with them and in the audit log. */
export interface DeletionNote {
  action: 'delete' | 'batch_delete' | 'overwrite'
  table: BusinessTableName
  [about: string]: unknown
}

/** The condition that every reader of business rows adds. The column makes a number of a text that holds one. */
export const notDeletedCondition = (alias = ''): string => `(${alias && `${alias}.`}is_deleted IS NOT 1)`

/** Those that nobody has deleted. */
export async function countRows(table: string, condition = 'true'): Promise<number> {
  const [found] = await sqlModel<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} WHERE ${condition} AND ${notDeletedCondition()}`,
  )
  return found?.count ?? 0
}

/** Answers how many rows met the condition. Inside a transaction it works with the operations of that transaction. */
export function softDeleteModel(
  table: BusinessTableName,
  where: string,
  note?: DeletionNote,
  values: SqlParameters = [],
  writes: Pick<Tx, 'editModel'> = { editModel },
): Promise<number> {
  const marks = {
    is_deleted: 1,
    delete_time: getLatestKnownTime(),
    log_data: note ? JSON.stringify(note) : '',
  }
  void recordSoftDeleteAudit(table, where, values, marks, note)
  return writes.editModel(table, where, marks, values)
}
