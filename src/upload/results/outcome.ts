import { mayHaveReachedServer } from '@/api/request'
import { toText } from '@/common/values'
import type { UploadMessages } from '../messages'
import type { TransferResult } from '../transfer'
import type { FailedRecord, FailedRow, SentRecord } from '../types'
import { extractUploadFailMsg, isFailItem } from './results'

export interface UploadOutcome {
  /** Number of records that the server accepted. */
  success: number
  /** Number of accepted records that were also updated on the device. */
  written: number
  fail: number
  /** All requests were answered with results, or there was nothing to send. */
  isAnswered: boolean
  /** The server can't be reached, so further uploads would fail, too. */
  isOffline: boolean
  /** The server may have accepted records although it returned no results for them. */
  isInDoubt: boolean
  failed: FailedRecord[]
  /** Further messages for the doctor. */
  notes: readonly string[]
  /** The counts, or why nothing was uploaded. The caller has to show it to the doctor. */
  message: string
}

function buildUnmatchedFailMsgToastText(reasons: readonly string[]): string {
  const reasonTexts = reasons.filter(Boolean)
  if (!reasonTexts.length) return ''
  return `失败原因：${reasonTexts.slice(0, 2).join('；')}${reasonTexts.length > 2 ? `（共${reasonTexts.length}条）` : ''}`
}

const UNIDENTIFIED_RESULT_REASON = '服务器的结果没有说明属于哪条记录，请先同步核对（在登录页），勿重复上传'

export const toFailedRecord = ({ row, reason }: FailedRow): FailedRecord => ({
  id: row.id,
  residentName: toText(row.residentName || row.headResidentName),
  certNumId: toText(row.certNumId || row.headCertNum),
  reason,
})

interface UploadSummary extends UploadOutcome {
  /** Excludes the records of failed requests, which the next upload sends again. */
  failuresForNotice: FailedRecord[]
  /** The caller has to store their reasons. */
  rowsWithoutResult: FailedRow[]
}

export function summariseUpload(
  records: readonly SentRecord[],
  heldBackRows: readonly FailedRow[],
  transfer: TransferResult,
  messages: UploadMessages,
  notes: readonly string[],
): UploadSummary {
  const { results, matchedResults, unmatchedCount, clashing, unsent, failure } = transfer
  const toRowWithReason = (reason: string) => (sent: SentRecord) => ({ row: sent.row, reason })
  const refusedResults = results.filter(isFailItem)
  const matchedOrUnsentRecords = new Set([...matchedResults.map(({ sent }) => sent), ...unsent])
  const recordsWithoutResult = records.filter((sent) => !matchedOrUnsentRecords.has(sent))
  // Unmatched results belong to some of these records.
  const missingResultCount = recordsWithoutResult.length - unmatchedCount
  const rowsWithoutResult = recordsWithoutResult.map(
    toRowWithReason(missingResultCount > 0 ? messages.noResults : UNIDENTIFIED_RESULT_REASON),
  )
  const failuresForNotice = [
    ...heldBackRows,
    ...clashing,
    ...matchedResults
      .filter(({ result }) => isFailItem(result))
      .map(({ result, sent }) => toRowWithReason(extractUploadFailMsg(result))(sent)),
    ...rowsWithoutResult,
  ].map(toFailedRecord)
  const unsentRecords = unsent.map(toRowWithReason(failure?.message ?? '')).map(toFailedRecord)

  const successCount = results.length - refusedResults.length - clashing.length
  const failureCount = heldBackRows.length + clashing.length + refusedResults.length + unsent.length
  const failureReasons = [
    ...[...heldBackRows, ...clashing].map(({ reason }) => reason),
    ...refusedResults.map(extractUploadFailMsg),
  ]
  const messageParts = [
    messages.counts(successCount, failureCount),
    ...notes,
    unmatchedCount && `另有${unmatchedCount}条无法对位本地记录（状态未回写，请先同步核对，勿重复上传）`,
    missingResultCount > 0 && messages.missing(missingResultCount),
    failure && `${unsent.length}条没有上传：${failure.message}`,
    // A refused row may disappear from the open list, so the message contains the reasons.
    buildUnmatchedFailMsgToastText([...new Set(failureReasons)]),
  ]
  const writtenCount = matchedResults.filter(({ result }) => !isFailItem(result)).length - clashing.length
  return {
    success: successCount,
    written: writtenCount,
    fail: failuresForNotice.length + unsentRecords.length,
    isAnswered: !failure,
    isOffline: failure?.why === 'not-sent' || failure?.why === 'no-answer',
    isInDoubt: !!failure && mayHaveReachedServer(failure.why),
    failuresForNotice,
    rowsWithoutResult,
    notes,
    failed: [...failuresForNotice, ...unsentRecords],
    message: failure && !results.length ? failure.message : messageParts.filter(Boolean).join('，'),
  }
}
