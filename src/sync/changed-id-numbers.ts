/**
 * Marks a resident's uploaded records as doubtful after the ID number was corrected: they have to be uploaded again, and
 * a colleague may have changed them on the server meanwhile.
 */
import { IN_LIST_SQL } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { buildMissingRowCondition } from '@/database/unsent'
import { buildAboutResidentCondition } from '@/records/household'
import { DOUBT_REASONS } from './doubt-reasons'
import { downloadKinds } from './download/kinds'
import { readUnansweredRowIds } from './upload-attempts'

export async function markRecordsWithChangedIdNumber(tx: Tx, certNumId: unknown): Promise<void> {
  for (const { entry, covers } of downloadKinds) {
    const { table } = entry
    if (table === 'profile') continue
    // If the former ID number was restored, nothing has changed, and the records count as uploaded.
    await tx.execSql(
      `UPDATE ${table} SET uploadStatus = '已上传', serverData = NULL, reason = ''
       WHERE ${buildAboutResidentCondition(entry)} AND uploadStatus = '未上传' AND data = serverData
         AND NOT ${buildMissingRowCondition(entry)} AND id NOT ${IN_LIST_SQL}`,
      [certNumId, readUnansweredRowIds(table)],
    )
    if (!covers) continue
    await tx.execSql(
      `UPDATE ${table} SET reason = ?2
       WHERE ${buildAboutResidentCondition(entry)} AND ${covers} AND uploadStatus = '未上传' AND serverData IS NOT NULL`,
      [certNumId, DOUBT_REASONS.renumbered],
    )
  }
}
