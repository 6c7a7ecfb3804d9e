/** Brings the platform's answers into the rows that were sent. */
import { isBlank } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import { journal } from '@/database/journal'
import type { Tx } from '@/database/operations'
import { updateUnjournaled } from '@/database/unjournaled'
import { runInTransaction } from '@/database/write-queue'
import { readRecord, type StoredRecord } from '@/records/stored'
import { deepEqual } from '@/sync/merge/compare'
import type { RecordKind } from './kinds'
import { type Pairable, pairUploadResults } from './pairing'
import { extractUploadFailMsg, getItemData, isFailItem, type UploadResultItem } from './results'

/** The screen answers between two chunks. */
const CHUNK_SIZE = 25

/** A row as it was when it was sent. */
export interface SentRecord extends Pairable {
  id: number
  data: string
  form: StoredRecord
}

export interface UploadWritebackSummary {
  success: number
  fail: number
  /** The rows that got an answer. */
  answered: number[]
  /** Results that belong to no row, so nothing was written. */
  unmatchedCount: number
}

interface Answer {
  result: UploadResultItem
  sent: SentRecord
}

interface StoredRow {
  id: number
  data: string
  uploadStatus: string
  reason: string
  [column: string]: unknown
}

/** What the answer changes in the form. An empty value never takes the place of a known one. */
function serverValues({ serverFields }: RecordKind, result: UploadResultItem): StoredRecord {
  const record = getItemData(result)
  const given = Object.fromEntries(
    serverFields.filter((name) => !isBlank(record[name])).map((name) => [name, record[name]]),
  )
  // A refusal says nothing about who entered the record.
  if (isFailItem(result)) return given
  return { ...given, inputter: record.inputter ?? '', inputterId: record.inputterId ?? '' }
}

/** A record that was changed since it was sent keeps the changes and has yet to be sent. */
function mergeAnswer(kind: RecordKind, row: StoredRow, { result, sent }: Answer): StoredRow {
  const record = getItemData(result)
  const known = ['itemId', ...(kind.columns ?? [])].map((column) => {
    const value = record[column === 'itemId' ? 'id' : column]
    return [column, isBlank(value) ? (row[column] ?? '') : value]
  })
  const isUnchanged = row.data === sent.data
  const form = isUnchanged ? sent.form : readRecord(row.data)
  const values = Object.entries(serverValues(kind, result)).filter(
    ([name]) => isUnchanged || deepEqual(form?.[name], sent.form[name]),
  )
  const hasFailed = isFailItem(result)
  return {
    id: row.id,
    ...Object.fromEntries(known),
    reason: row.reason,
    uploadStatus: row.uploadStatus,
    ...(isUnchanged && {
      reason: hasFailed ? extractUploadFailMsg(result) : '',
      uploadStatus: hasFailed ? '上传失败' : '已上传',
    }),
    data: form ? JSON.stringify({ ...form, ...Object.fromEntries(values) }) : row.data,
  }
}

async function writeAnswers(tx: Tx, kind: RecordKind, answers: readonly Answer[]): Promise<void> {
  const byId = new Map(answers.map((answer) => [answer.sent.id, answer]))
  const columns = ['id', 'itemId', ...(kind.columns ?? []), 'reason', 'uploadStatus', 'data']
  const rows = await tx.sqlModel<StoredRow>(
    `SELECT ${columns.join()} FROM ${kind.table} WHERE id ${IN_LIST}`,
    [[...byId.keys()]],
  )
  const changed = rows.map((row) => mergeAnswer(kind, row, byId.get(row.id)!))
  // The form is in the journal since it was saved. A large upload would overflow what waits to be written there.
  for (const { data, ...others } of changed) journal.appendOp(kind.table, 'update', others)
  journal.drainPending()
  await updateUnjournaled(kind.table, changed, tx)
}

/** Writes all answers or none; what is not written is repaired by the next upload. */
export async function writeBack(
  kind: RecordKind,
  results: readonly UploadResultItem[],
  records: readonly SentRecord[],
): Promise<UploadWritebackSummary> {
  const { pairs, unmatched } = pairUploadResults(results, records, kind.keyOf)
  if (unmatched.length) {
    console.warn(
      `[上传回写] ${unmatched.length} 条服务端结果无法对位本地行（业务键缺失或同键歧义），状态未回写；请先执行一次数据同步核对后再处理，勿直接重复上传（重复上传会在服务端产生重复记录）`,
    )
  }
  await runInTransaction(async (tx) => {
    for await (const chunk of inBatches(pairs, CHUNK_SIZE)) await writeAnswers(tx, kind, chunk)
  })
  await kind.keepMore?.(
    pairs.map(({ result, sent }) => ({ certNumId: sent.form.certNumId, record: getItemData(result) })),
  )
  const fail = results.filter(isFailItem).length
  return {
    success: results.length - fail,
    fail,
    answered: pairs.map(({ sent }) => sent.id),
    unmatchedCount: unmatched.length,
  }
}
