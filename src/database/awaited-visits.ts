/**
 * An archive that gets a disease says from when on the first visit for it is due. Until somebody makes that visit, its row
 * has no day, goes to no server and counts as nothing that was done. It holds nothing that anybody could want back.
 */
import { IN_LIST } from './batches'
import { businessTables } from './business-tables'
import type { Tx } from './operations'
import { buildResidentCondition } from './residents'
import { notDeletedCondition } from './soft-delete'
import { buildDueVisitCondition } from './unsent'

const { followUp } = businessTables

/**
 * Former versions gave such a row the day on which it was made, which is also the one on which the visit is due. What a
 * doctor has saved lost the mark, and what a check-up has filled in is due later, and more complete.
 */
const isUntouched = `uploadStatus IS NOT '已上传' AND ifnull(itemId, '') = '' AND followupDate = nextFlupDate
  AND CAST(compeleteRate AS REAL) <= 10 AND iif(json_valid(data), data ->> '$.firstFollowUp', false)`

export async function clearDayOfUntouchedVisits(tx: Tx): Promise<void> {
  await tx.execSql(`UPDATE followUp SET data = json_set(data, '$.followupDate', '') WHERE ${isUntouched}`)
  // By the journal, from which a recovery would bring the day back.
  await tx.editModel('followUp', isUntouched, { followupDate: null, uploadStatus: '未上传', reason: '' })
}

async function remove(tx: Tx, condition: string, values: readonly unknown[] = []): Promise<boolean> {
  const rows = await tx.sqlModel<{ id: number }>(
    `SELECT id FROM followUp AS awaited WHERE ${buildDueVisitCondition(followUp)} AND ${condition}`,
    values,
  )
  if (rows.length) await tx.delModel('followUp', `id ${IN_LIST}`, [rows.map(({ id }) => id)])
  return rows.length > 0
}

/** Whichever visit comes first takes its place: one that was written, converted, generated or received. */
export const deleteFulfilledDueVisits = (tx: Tx): Promise<boolean> =>
  remove(
    tx,
    `EXISTS (
      SELECT 1 FROM followUp AS made
      WHERE ${buildResidentCondition('awaited.certNumId', 'made.certNumId')} AND made.type = awaited.type
        AND made.followupDate IS NOT NULL AND ${notDeletedCondition('made')}
    )`,
  )

/** The resident doesn't have the disease after all. Answers whether a visit was due. */
export const deleteDueVisit = (tx: Tx, type: number, certNumId: string): Promise<boolean> =>
  remove(tx, `${buildResidentCondition()} AND type = ?2`, [certNumId, type])
