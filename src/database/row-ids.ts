import { continueRowIdsAfter } from '@/common/row-ids'
import { IN_LIST_SQL } from './batches'
import { businessTables } from './business-tables'
import { queryWithoutWaiting as sqlModel } from './connection'
import type { Tx } from './operations'

/**
 * Makes new row IDs start after the highest one in use. They are based on the clock, which may have been set back, and a
 * large download uses more IDs than milliseconds pass.
 */
export async function reserveRowIds(reader: Pick<Tx, 'sqlModel'> = { sqlModel }): Promise<void> {
  const [row] = await reader.sqlModel<{ highest: number | null }>(
    `SELECT max(seq) AS highest FROM sqlite_sequence WHERE name ${IN_LIST_SQL}`,
    [[...Object.keys(businessTables), 'tcm_dietary_followup']],
  )
  continueRowIdsAfter(row?.highest ?? 0)
}
