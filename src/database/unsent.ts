/** SQL conditions for rows with changes that the server doesn't have. */
import { isBlank } from '@/common/values'
import type { BusinessTable } from './business-tables'

/**
 * Column with the time at which a synchronisation didn't return an uploaded row, and set it back to "未上传". It is
 * negative if the row isn't reverted, such as after an edit, but the server may still have another version.
 */
export const REVERT_MARK_COLUMN = 'syncOrphanRevertedToNotUploadedAt'

/** Matches rows that a synchronisation didn't return, edited or not. */
export const buildMissingRowCondition = ({ hasRevertMark }: BusinessTable): string =>
  hasRevertMark ? `CAST(ifnull(${REVERT_MARK_COLUMN}, 0) AS INTEGER) != 0` : 'false'

/**
 * Matches reverted rows. They count as unsent only because a synchronisation didn't return them, and weren't edited
 * since.
 */
export function buildRevertedRowCondition({ status, hasRevertMark, hasLastTime }: BusinessTable): string {
  if (!hasRevertMark) return 'false'
  // Tables without `lastTime` recognise an edit by `serverData`.
  const unchangedCondition = hasLastTime
    ? `CAST(ifnull(lastTime, 0) AS INTEGER) <= ${REVERT_MARK_COLUMN}`
    : 'serverData IS NULL'
  return `(${status} = '未上传' AND CAST(ifnull(${REVERT_MARK_COLUMN}, 0) AS INTEGER) > 0 AND ${unchangedCondition})`
}

/**
 * Matches due visits: rows that only say when a first visit is due. Other visits without a date were entered by a
 * doctor.
 */
export const buildDueVisitCondition = ({ linkKey, status }: BusinessTable): string =>
  linkKey?.day
    ? `(${linkKey.day} IS NULL AND ${status} IS NOT '已上传' AND ifnull(itemId, '') = ''
        AND iif(json_valid(data), data ->> '$.firstFollowUp', 0) IS 1)`
    : 'false'

/** Does the same as `buildDueVisitCondition` for a row in memory. `firstFollowUp` comes from its record. */
export const isDueVisitRow = (
  { followupDate, uploadStatus, itemId }: Record<'followupDate' | 'uploadStatus' | 'itemId', unknown>,
  firstFollowUp: unknown,
): boolean => isBlank(followupDate) && uploadStatus !== '已上传' && isBlank(itemId) && firstFollowUp === true

/**
 * Matches rows with changes to upload. The status alone isn't enough, because most edits of a household leave it at
 * "已上传".
 */
export function buildUnsentCondition(entry: BusinessTable): string {
  const editedCondition = entry.keepsServerData ? 'serverData IS NOT NULL' : 'false'
  return `((${entry.status} IS NOT '已上传' OR ${editedCondition}) AND NOT ${buildDueVisitCondition(entry)})`
}

/** Returns the columns that change together with `data`, each with the SQL of its new value. */
export const getColumnsEditedWithData = (entry: BusinessTable): Record<string, string> => ({
  // Until the first edit, `data` is the server's version. It is kept in `serverData` until the upload, so that a
  // synchronisation can tell the doctor's changes from the server's.
  ...(entry.keepsServerData && {
    serverData: `iif(serverData IS NULL AND (${entry.status} = '已上传' OR ${buildRevertedRowCondition(entry)}), data, serverData)`,
  }),
  ...(entry.hasRevertMark && { [REVERT_MARK_COLUMN]: `-abs(${REVERT_MARK_COLUMN})` }),
})
