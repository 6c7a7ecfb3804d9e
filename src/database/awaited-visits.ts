/**
 * An archive that gets a disease says from when on the first visit for it is due. Until somebody makes that visit, its row
 * has no day, goes to no server and counts as nothing that was done. It holds nothing that anybody could want back.
 */
import { IN_LIST } from './batches'
import { businessTables } from './business-tables'
import type { Tx } from './operations'
import { ofResident } from './residents'
import { notDeletedCondition } from './soft-delete'
import { isAwaited } from './unsent'

const { followUp } = businessTables

async function remove(tx: Tx, condition: string, values: readonly unknown[] = []): Promise<boolean> {
  const rows = await tx.sqlModel<{ id: number }>(
    `SELECT id FROM followUp AS awaited WHERE ${isAwaited(followUp)} AND ${condition}`,
    values,
  )
  if (rows.length) await tx.delModel('followUp', `id ${IN_LIST}`, [rows.map(({ id }) => id)])
  return rows.length > 0
}

/** Whichever visit comes first takes its place: one that was written, converted, generated or received. */
export const removeMetVisits = (tx: Tx): Promise<boolean> =>
  remove(
    tx,
    `EXISTS (
      SELECT 1 FROM followUp AS made
      WHERE ${ofResident('awaited.certNumId', 'made.certNumId')} AND made.type = awaited.type
        AND made.followupDate IS NOT NULL AND ${notDeletedCondition('made')}
    )`,
  )

/** The resident doesn't have the disease after all. Answers whether a visit was due. */
export const removeAwaitedVisit = (tx: Tx, type: number, certNumId: string): Promise<boolean> =>
  remove(tx, `${ofResident()} AND type = ?2`, [certNumId, type])
