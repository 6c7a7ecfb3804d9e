/** What a row holds that the server doesn't have, as SQL conditions and for rows that were read. */
import { isBlank } from '@/common/values'
import type { BusinessTable } from './business-tables'

/**
 * When a synchronisation missed a row that the server had. Negative where the row isn't merely turned back, because it
 * was edited or its village was handed over, but the server may hold it otherwise than it is known here.
 */
export const REVERT_MARK_COLUMN = 'syncOrphanRevertedToNotUploadedAt'

/** Whether a synchronisation missed a row, edited or not. */
export const buildMissingRowCondition = ({ hasRevertMark }: BusinessTable): string =>
  hasRevertMark ? `CAST(ifnull(${REVERT_MARK_COLUMN}, 0) AS INTEGER) != 0` : 'false'

/** Whether a row counts as not sent only because a synchronisation missed it. Nobody has edited it since. */
export function buildRevertedRowCondition({ status, hasRevertMark, hasLastTime }: BusinessTable): string {
  if (!hasRevertMark) return 'false'
  // Rows without a time of their last change tell an edit by what they keep of the server's beside it.
  const isUnchanged = hasLastTime
    ? `CAST(ifnull(lastTime, 0) AS INTEGER) <= ${REVERT_MARK_COLUMN}`
    : 'serverData IS NULL'
  return `(${status} = '未上传' AND CAST(ifnull(${REVERT_MARK_COLUMN}, 0) AS INTEGER) > 0 AND ${isUnchanged})`
}

/**
 * Whether a row says nothing but when a first visit is due, as its mark tells. Other visits without a day are somebody's
 * work, which only the day is missing in.
 */
export const buildDueVisitCondition = ({ linkKey, status }: BusinessTable): string =>
  linkKey?.day
    ? `(${linkKey.day} IS NULL AND ${status} IS NOT '已上传' AND ifnull(itemId, '') = ''
        AND iif(json_valid(data), data ->> '$.firstFollowUp', 0) IS 1)`
    : 'false'

/** The same of a row that was read, with the mark in its record. */
export const isDueVisitRow = (
  { followupDate, uploadStatus, itemId }: Record<'followupDate' | 'uploadStatus' | 'itemId', unknown>,
  firstFollowUp: unknown,
): boolean => isBlank(followupDate) && uploadStatus !== '已上传' && isBlank(itemId) && firstFollowUp === true

/**
 * Whether something in a row waits for its upload. The status alone doesn't say it: most edits of a household leave
 * it "已上传".
 */
export function buildUnsentCondition(entry: BusinessTable): string {
  const hasEdit = entry.keepsServerData ? 'serverData IS NOT NULL' : 'false'
  return `((${entry.status} IS NOT '已上传' OR ${hasEdit}) AND NOT ${buildDueVisitCondition(entry)})`
}

/** What changes together with the column `data`, by column. */
export const getColumnsEditedWithData = (entry: BusinessTable): Record<string, string> => ({
  // What the row held until then is what the server has. It stays beside the edit until that is sent, so that a
  // synchronisation can tell what was changed here and what there.
  ...(entry.keepsServerData && {
    serverData: `iif(serverData IS NULL AND (${entry.status} = '已上传' OR ${buildRevertedRowCondition(entry)}), data, serverData)`,
  }),
  ...(entry.hasRevertMark && { [REVERT_MARK_COLUMN]: `-abs(${REVERT_MARK_COLUMN})` }),
})
