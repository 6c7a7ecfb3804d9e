import { continueRowIdsAfter } from '@/common/row-id'
import { IN_LIST } from './batches'
import { businessTables } from './business-tables'
import { queryWithoutWaiting as sqlModel } from './connection'
import type { Tx } from './operations'

/**
 * Keeps ids that are taken from being given to new rows, which could not be stored then. A large download needs more
 * ids than the milliseconds that it takes, and the clock may have gone back since the last start.
 */
export async function reserveRowIds(within: Pick<Tx, 'sqlModel'> = { sqlModel }): Promise<void> {
  const [taken] = await within.sqlModel<{ highest: number | null }>(
    `SELECT max(seq) AS highest FROM sqlite_sequence WHERE name ${IN_LIST}`,
    [[...Object.keys(businessTables), 'tcm_dietary_followup']],
  )
  continueRowIdsAfter(taken?.highest ?? 0)
}
