/** Deleted rows stay in their table, marked and hidden, until they are restored or purged. */
import { getLatestKnownTime } from '@/common/row-ids'
import { recordSoftDeleteAudit } from './audit/operations'
import type { BusinessTableName } from './business-tables'
import { editModel, sqlModel } from './connection'
import type { SqlParameters, Tx } from './operations'

/** Describes a deletion. Stored with the deleted rows and in the audit log. */
export interface DeletionNote {
  action: 'delete' | 'batch_delete' | 'overwrite'
  table: BusinessTableName
  [detail: string]: unknown
}

/** Matches rows that aren't deleted. Every query of business tables needs this condition. */
export const notDeletedCondition = (alias = ''): string => `(${alias && `${alias}.`}is_deleted IS NOT 1)`

/** Counts the rows that aren't deleted. */
export async function countRows(table: string, condition = 'true'): Promise<number> {
  const [row] = await sqlModel<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} WHERE ${condition} AND ${notDeletedCondition()}`,
  )
  return row?.count ?? 0
}

/** Marks all matching rows as deleted and returns their number. In a transaction, pass its `tx` as `operations`. */
export function softDeleteModel(
  table: BusinessTableName,
  where: string,
  note?: DeletionNote,
  values: SqlParameters = [],
  operations: Pick<Tx, 'editModel'> = { editModel },
): Promise<number> {
  const deletionValues = {
    is_deleted: 1,
    delete_time: getLatestKnownTime(),
    log_data: note ? JSON.stringify(note) : '',
  }
  void recordSoftDeleteAudit(table, where, values, deletionValues, note)
  return operations.editModel(table, where, deletionValues, values)
}
