/**
 * Why a record waits. The server replaces whole records, and may hold this one otherwise than the device knows. So it is
 * asked before the record is sent (`upload/answers/on-server.ts`), and where it can't tell, the record waits for the next
 * synchronisation, or until the doctor wants it sent all the same.
 */
import { IN_LIST } from '@/database/batches'
import { type BusinessTable, findBusinessTable } from '@/database/business-tables'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildMissingRowCondition, REVERT_MARK_COLUMN } from '@/database/unsent'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { ID_IN_DATA_SQL } from './merge/item-ids'
import { deleteUploadAttempts } from './unanswered'

/**
 * What the doctor reads. Rows on devices hold these texts and are told by them, so a new wording doesn't know the rows
 * that have the old one.
 */
export const DOUBT_REASONS = {
  /** It was sent, and the answer never came: the server may have it (`unanswered.ts`). */
  unanswered: '上次上传没有收到答复，服务器上可能已有这条记录，请先同步数据（在登录页）再上传',
  /** The same, and the server was asked: it shows another record of that day. */
  another: '上次上传没有收到答复，服务器上当天已有另一条记录，请先同步数据（在登录页），核对后再上传',
  /** Here it is the resident's first archive, but they may have one from a colleague's village. */
  new: '没有问到服务器上是否已有这位居民的档案，请稍后再上传',
  /** It goes up again under a corrected ID number, and a colleague may have corrected what it says (`renumbered.ts`). */
  renumbered: '身份证号更正后尚未同步，服务器上的这条记录可能另有更正，请先同步数据（在登录页）再上传',
  /** A synchronisation didn't bring it: resident or village may be a colleague's by now (`merge/orphans.ts`). */
  missed: '上次同步时服务器没有返回这条记录，居民可能已转到同事的网格，请核对后再上传',
  /** The same of its whole village, which may only be quiet. The archives tell, once they have come as late. */
  quiet: '上次同步时服务器没有返回这条记录，居民可能已转到同事的网格，请先同步个人档案（在登录页）再上传',
  /** It goes up again for the number of its household, and a colleague may have corrected it (`unnumbered.ts`). */
  unnumbered: '家庭档案还没有编号，需联网与服务器核对个人档案，再重新上传',
}

export type DoubtReason = keyof typeof DOUBT_REASONS

const HAS_IDENTIFIER = `(ifnull(itemId, '') != '' OR ifnull(${ID_IN_DATA_SQL}, '') != '')`

/** Of a resident's second archive, which the doctor wanted, the server knows nothing. */
const isFirst = (table: string) => `NOT EXISTS (
  SELECT 1 FROM ${table} AS other
  WHERE ${buildResidentCondition('one.certNumId', 'other.certNumId')} AND other.id != one.id
    AND ifnull(other.itemId, '') != '' AND ${notDeletedCondition('other')}
)`

/**
 * Which of them the row `one` shows, in SQL; none when it can be sent. The rows whose upload wasn't answered are bound to
 * the placeholder.
 */
export const buildDoubtReasonSql = (entry: BusinessTable, isOnePerResident = false): string => `CASE
  WHEN ${HAS_IDENTIFIER} THEN CASE
    WHEN reason = '${DOUBT_REASONS.renumbered}' THEN 'renumbered'
    WHEN ${buildMissingRowCondition(entry)} THEN 'missed'
    WHEN reason = '${DOUBT_REASONS.unnumbered}' THEN 'unnumbered'
  END
  WHEN id ${IN_LIST} THEN 'unanswered'
  WHEN ${isOnePerResident ? isFirst(entry.table) : 'false'} THEN 'new'
END`

/** What the server holds of the rows is known by now: they can be sent, and say so. */
export async function releaseDoubtfulRows(table: string, ids: readonly number[]): Promise<void> {
  if (!ids.length) return
  deleteUploadAttempts(table, ids)
  const mark = findBusinessTable(table)?.hasRevertMark ? REVERT_MARK_COLUMN : undefined
  await runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET reason = iif(reason ${IN_LIST}, '', reason) ${mark ? `, ${mark} = NULL` : ''}
     WHERE id ${IN_LIST} AND (reason ${IN_LIST} ${mark ? `OR ${mark} IS NOT NULL` : ''})`,
    [Object.values(DOUBT_REASONS), ids, Object.values(DOUBT_REASONS)],
  )
}
