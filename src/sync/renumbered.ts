/**
 * Records that were uploaded already wait again once their resident has got another ID number. Nothing else of them is
 * new, and a colleague may have corrected what they say.
 */
import { IN_LIST } from '@/database/batches'
import type { Tx } from '@/database/operations'
import { wasMissed } from '@/database/unsent'
import { isAbout } from '@/records/household'
import { DOUBTS } from './doubts'
import { downloadKinds } from './download/kinds'
import { unansweredRows } from './unanswered'

export async function expectCorrections(tx: Tx, certNumId: unknown): Promise<void> {
  for (const { entry, covers } of downloadKinds) {
    const { table } = entry
    if (table === 'profile') continue
    // Whoever mistyped it and has put it right since has changed nothing.
    await tx.execSql(
      `UPDATE ${table} SET uploadStatus = '已上传', serverData = NULL, reason = ''
       WHERE ${isAbout(entry)} AND uploadStatus = '未上传' AND data = serverData
         AND NOT ${wasMissed(entry)} AND id NOT ${IN_LIST}`,
      [certNumId, unansweredRows(table)],
    )
    if (!covers) continue
    await tx.execSql(
      `UPDATE ${table} SET reason = ?2
       WHERE ${isAbout(entry)} AND ${covers} AND uploadStatus = '未上传' AND serverData IS NOT NULL`,
      [certNumId, DOUBTS.renumbered],
    )
  }
}
