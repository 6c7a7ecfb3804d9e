/** What became of an upload, for the doctor and for whoever started it. */

import { mayHaveArrived } from '@/api/request'
import { toText } from '@/common/values'
import type { TransferResult } from '../transfer'
import type { FailedRecord, FailedRow, SentRecord } from '../types'
import type { UploadMessages } from '../words'
import { extractUploadFailMsg, isFailItem } from './results'

export interface UploadOutcome {
  /** Records that the server has taken. */
  success: number
  /** Those of them that the device knows to be there. */
  written: number
  fail: number
  /** The server gave results; also when there was nothing to send. */
  isAnswered: boolean
  /** The server can't be reached: another upload would fail, too. */
  isOffline: boolean
  /** The server may have taken records for which it gave no results. */
  isInDoubt: boolean
  failed: FailedRecord[]
  /** What else the doctor should know. */
  notes: readonly string[]
  /** What to tell the doctor: the counts, or why nothing was uploaded. Nobody else tells it. */
  message: string
}

function buildUnmatchedFailMsgToastText(reasons: readonly string[]): string {
  const texts = reasons.filter(Boolean)
  if (!texts.length) return ''
  return `失败原因：${texts.slice(0, 2).join('；')}${texts.length > 2 ? `（共${texts.length}条）` : ''}`
}

const NAMELESS = '服务器的结果没有说明属于哪条记录，请先同步核对（在登录页），勿重复上传'

export const toFailedRecord = ({ row, reason }: FailedRow): FailedRecord => ({
  id: row.id,
  residentName: toText(row.residentName || row.headResidentName),
  certNumId: toText(row.certNumId || row.headCertNum),
  reason,
})

interface Summary extends UploadOutcome {
  /** Those of the failed ones that the next upload won't send by itself. */
  refused: FailedRecord[]
  /** Of these no answer could be written into their rows. */
  missing: FailedRow[]
}

/** `held` were not sent. */
export function summariseUpload(
  records: readonly SentRecord[],
  held: readonly FailedRow[],
  done: TransferResult,
  words: UploadMessages,
  notes: readonly string[],
): Summary {
  const { results, answers, unmatched, clashing, unsent, failure } = done
  const because = (reason: string) => (sent: SentRecord) => ({ row: sent.row, reason })
  const refusals = results.filter(isFailItem)
  const answered = new Set([...answers.map(({ sent }) => sent), ...unsent])
  const left = records.filter((sent) => !answered.has(sent))
  // Results that name nobody are about some of these.
  const silent = left.length - unmatched
  const missing = left.map(because(silent > 0 ? words.noResults : NAMELESS))
  const refused = [
    ...held,
    ...clashing,
    ...answers
      .filter(({ result }) => isFailItem(result))
      .map(({ result, sent }) => because(extractUploadFailMsg(result))(sent)),
    ...missing,
  ].map(toFailedRecord)
  const waiting = unsent.map(because(failure?.message ?? '')).map(toFailedRecord)

  const success = results.length - refusals.length - clashing.length
  const notTaken = held.length + clashing.length + refusals.length + unsent.length
  const reasons = [
    ...[...held, ...clashing].map(({ reason }) => reason),
    ...refusals.map(extractUploadFailMsg),
  ]
  const message = [
    words.counts(success, notTaken),
    ...notes,
    unmatched && `另有${unmatched}条无法对位本地记录（状态未回写，请先同步核对，勿重复上传）`,
    silent > 0 && words.missing(silent),
    failure && `${unsent.length}条没有上传：${failure.message}`,
    // A row that is refused may leave the list that the doctor looks at.
    buildUnmatchedFailMsgToastText([...new Set(reasons)]),
  ]
  const written = answers.filter(({ result }) => !isFailItem(result)).length - clashing.length
  return {
    success,
    written,
    fail: refused.length + waiting.length,
    isAnswered: !failure,
    isOffline: failure?.why === 'not-sent' || failure?.why === 'no-answer',
    isInDoubt: !!failure && mayHaveArrived(failure.why),
    refused,
    missing,
    notes,
    failed: [...refused, ...waiting],
    message: failure && !results.length ? failure.message : message.filter(Boolean).join('，'),
  }
}
