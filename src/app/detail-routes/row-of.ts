import { findModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'

/** The resident's first row that nobody deleted. An empty ID number names nobody. */
export async function rowOf<
  Table extends 'profile' | 'followUp' | 'commonFollowUp' | 'familyFile' | 'personSign',
>(
  table: Table,
  certNum: string,
  { column = 'certNumId', and = '', values = [] as unknown[], order = '' } = {},
): Promise<TableRow<Table> | undefined> {
  if (!certNum) return undefined
  const where = `${column} = ? AND ${notDeletedCondition()}${and && ` AND ${and}`}${order && ` ORDER BY ${order}`}`
  // Each row may hold photographs.
  const [row] = await findModel<TableRow<Table>>(table, `${where} LIMIT 1`, [certNum, ...values])
  return row
}
