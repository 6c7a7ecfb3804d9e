/**
 * Reasons why a row is doubtful: the server may have another version, which an upload would replace. So
 * `upload/results/server-findings.ts` asks the server first. If its reply doesn't settle the doubt, the row waits for
 * the next synchronisation, or until the doctor insists on the upload.
 */
import { IN_LIST_SQL } from '@/database/batches'
import { type BusinessTable, findBusinessTable } from '@/database/business-tables'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildMissingRowCondition, REVERT_MARK_COLUMN } from '@/database/unsent'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { SERVER_ID_IN_DATA_SQL } from './merge/item-ids'
import { deleteUploadAttempts } from './upload-attempts'

/**
 * Messages for the doctor. Rows store them as their reason and are found by it, so a new wording wouldn't match rows
 * with the old one.
 */
export const DOUBT_REASONS = {
  /** The upload got no reply, so the server may have the record (`upload-attempts.ts`). */
  unanswered: '上次上传没有收到答复，服务器上可能已有这条记录，请先同步数据（在登录页）再上传',
  /** The upload got no reply, and the server has another record of that day. */
  another: '上次上传没有收到答复，服务器上当天已有另一条记录，请先同步数据（在登录页），核对后再上传',
  /** A new archive whose resident may already have one on the server, from a colleague's grid. */
  new: '没有问到服务器上是否已有这位居民的档案，请稍后再上传',
  /**
   * Has to be uploaded again with a corrected ID number. A colleague may have changed the record since
   * (`changed-id-numbers.ts`).
   */
  renumbered: '身份证号更正后尚未同步，服务器上的这条记录可能另有更正，请先同步数据（在登录页）再上传',
  /** Missing in the last synchronisation. Resident or grid may belong to a colleague now (`merge/missing-rows.ts`). */
  missed: '上次同步时服务器没有返回这条记录，居民可能已转到同事的网格，请核对后再上传',
  /**
   * The whole grid was missing, perhaps only because it has no recent visits. A download of the archives shows whether
   * it was handed over.
   */
  quiet: '上次同步时服务器没有返回这条记录，居民可能已转到同事的网格，请先同步个人档案（在登录页）再上传',
  /**
   * Has to be uploaded again to get a house number. A colleague may have changed the archive since (`house-numbers.ts`).
   */
  unnumbered: '家庭档案还没有编号，需联网与服务器核对个人档案，再重新上传',
}

export type DoubtReason = keyof typeof DOUBT_REASONS

const HAS_SERVER_ID_CONDITION = `(ifnull(itemId, '') != '' OR ifnull(${SERVER_ID_IN_DATA_SQL}, '') != '')`

/** Matches archives whose resident has no other archive from the server. A second archive was created on purpose. */
const buildNoOtherArchiveCondition = (table: string) => `NOT EXISTS (
  SELECT 1 FROM ${table} AS other
  WHERE ${buildResidentCondition('one.certNumId', 'other.certNumId')} AND other.id != one.id
    AND ifnull(other.itemId, '') != '' AND ${notDeletedCondition('other')}
)`

/**
 * Returns SQL for the key of a row's doubt reason, which is null if the row isn't doubtful. The row's alias has to be
 * `one`, and the placeholder takes the IDs of rows whose upload got no reply.
 */
export const buildDoubtReasonSql = (entry: BusinessTable, hasOneRowPerResident = false): string => `CASE
  WHEN ${HAS_SERVER_ID_CONDITION} THEN CASE
    WHEN reason = '${DOUBT_REASONS.renumbered}' THEN 'renumbered'
    WHEN ${buildMissingRowCondition(entry)} THEN 'missed'
    WHEN reason = '${DOUBT_REASONS.unnumbered}' THEN 'unnumbered'
  END
  WHEN id ${IN_LIST_SQL} THEN 'unanswered'
  WHEN ${hasOneRowPerResident ? buildNoOtherArchiveCondition(entry.table) : 'false'} THEN 'new'
END`

/**
 * Removes the doubt reason and the revert mark from rows whose server version is known now, so that they can be sent.
 */
export async function releaseDoubtfulRows(table: string, rowIds: readonly number[]): Promise<void> {
  if (!rowIds.length) return
  deleteUploadAttempts(table, rowIds)
  const revertMarkColumn = findBusinessTable(table)?.hasRevertMark ? REVERT_MARK_COLUMN : undefined
  await runQueuedSqliteWriteStatement(
    `UPDATE ${table} SET reason = iif(reason ${IN_LIST_SQL}, '', reason) ${revertMarkColumn ? `, ${revertMarkColumn} = NULL` : ''}
     WHERE id ${IN_LIST_SQL} AND (reason ${IN_LIST_SQL} ${revertMarkColumn ? `OR ${revertMarkColumn} IS NOT NULL` : ''})`,
    [Object.values(DOUBT_REASONS), rowIds, Object.values(DOUBT_REASONS)],
  )
}
