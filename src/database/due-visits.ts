/**
 * Due visits: rows that only say when a resident's first visit for a disease is due. They have no date and aren't
 * uploaded. They can be deleted without loss, because no doctor has entered anything.
 */
import { IN_LIST_SQL } from './batches'
import { businessTables } from './business-tables'
import type { Tx } from './operations'
import { buildResidentCondition } from './residents'
import { notDeletedCondition } from './soft-delete'
import { buildDueVisitCondition } from './unsent'

const { followUp } = businessTables

/**
 * Matches due visits of earlier versions, which stored the due date as the date of the visit, too. Doesn't match visits
 * that a doctor has saved, which lack `firstFollowUp`, nor those filled in from a check-up, which have a later due date
 * and more values.
 */
const UNTOUCHED_VISIT_CONDITION = `uploadStatus IS NOT '已上传' AND ifnull(itemId, '') = '' AND followupDate = nextFlupDate
  AND CAST(compeleteRate AS REAL) <= 10 AND iif(json_valid(data), data ->> '$.firstFollowUp', false)`

export async function clearDayOfUntouchedVisits(tx: Tx): Promise<void> {
  await tx.execSql(
    `UPDATE followUp SET data = json_set(data, '$.followupDate', '') WHERE ${UNTOUCHED_VISIT_CONDITION}`,
  )
  // `editModel` also writes to the journal, from which a recovery would otherwise restore the date.
  await tx.editModel('followUp', UNTOUCHED_VISIT_CONDITION, {
    followupDate: null,
    uploadStatus: '未上传',
    reason: '',
  })
}

async function deleteDueVisits(tx: Tx, condition: string, values: readonly unknown[] = []): Promise<boolean> {
  const rows = await tx.sqlModel<{ id: number }>(
    `SELECT id FROM followUp AS awaited WHERE ${buildDueVisitCondition(followUp)} AND ${condition}`,
    values,
  )
  if (rows.length) await tx.delModel('followUp', `id ${IN_LIST_SQL}`, [rows.map(({ id }) => id)])
  return rows.length > 0
}

/** Deletes the due visits of residents who have a visit of that type by now, however it was created. */
export const deleteFulfilledDueVisits = (tx: Tx): Promise<boolean> =>
  deleteDueVisits(
    tx,
    `EXISTS (
      SELECT 1 FROM followUp AS made
      WHERE ${buildResidentCondition('awaited.certNumId', 'made.certNumId')} AND made.type = awaited.type
        AND made.followupDate IS NOT NULL AND ${notDeletedCondition('made')}
    )`,
  )

/** Deletes the due visit of a resident who doesn't have the disease after all. Returns whether there was one. */
export const deleteDueVisit = (tx: Tx, type: number, certNumId: string): Promise<boolean> =>
  deleteDueVisits(tx, `${buildResidentCondition()} AND type = ?2`, [certNumId, type])
