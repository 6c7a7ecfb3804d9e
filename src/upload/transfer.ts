/** Sends records, as many at a time as a request may hold, and writes each answer back before the next request. */
import { type FailureReason, mayHaveArrived } from '@/api/request'
import { isBlank, toText } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { withLocalKeys, withServerKeys } from '@/records/server-names'
import { isPicture, type StoredRecord } from '@/records/stored'
import { releaseDoubtfulRows } from '@/sync/doubts'
import { saveUploadAttempts, type UploadAttempt } from '@/sync/unanswered'
import { pairUploadResults } from './answers/pairing'
import {
  adaptUploadResult,
  extractUploadFailMsg,
  getItemData,
  isFailItem,
  isInconclusive,
  omitDuplicateResults,
  shortenReason,
  type UploadResultItem,
} from './answers/results'
import type { UploadKindName } from './kinds'
import { splitIntoBatches } from './portions'
import { getRecordStore } from './stores/store'
import type { FailedRow, MatchedResult, SentRecord, UploadKind, UploadOptions } from './types'
import { defaultUploadMessages } from './words'

interface Refusal {
  /** Of the request as a whole. */
  why: FailureReason
  message: string
}

export interface TransferResult {
  results: UploadResultItem[]
  answers: MatchedResult[]
  /** Results that belong to no record, so nothing was written. */
  unmatched: number
  /** Rows to which the server gave an identifier that another row has. */
  clashing: FailedRow[]
  /** The records of a request that failed, and all after it. */
  unsent: readonly SentRecord[]
  failure?: Refusal
}

async function send(
  kind: UploadKind,
  items: readonly StoredRecord[],
  options: UploadOptions,
): Promise<UploadResultItem[] | Refusal> {
  const { deviceId } = await platform.runtime.systemInfo()
  const fields = {
    [kind.list]: items,
    ...(options.deviceId !== false && { deviceId }),
    ...options.sender,
    ...kind.beside?.(options),
  }
  let refusal: Refusal = { why: 'unclear', message: '' }
  const tell = (message: string, why: FailureReason) => {
    refusal = { why, message: shortenReason(message) }
  }
  const { resultList, msg } = adaptUploadResult(await kind.send(fields, { tell }))
  const read = kind.readResult ? resultList.map(kind.readResult) : resultList
  const results = omitDuplicateResults(read, items.length)
  if (!results.every(isInconclusive)) return results
  const { noResults } = { ...defaultUploadMessages, ...kind.words }
  const why = results.map(extractUploadFailMsg).find(Boolean)
  return { ...refusal, message: refusal.message || why || msg || noResults }
}

/** They are in doubt until the server has answered. Answers how to forget that they were sent. */
async function rememberAttempts(
  name: UploadKindName,
  { fields = [] }: UploadKind,
  records: readonly SentRecord[],
): Promise<() => Promise<void>> {
  const { table }: RecordKind = recordKinds[name]
  if (!table || !businessTables[table].keepsServerData) return async () => {}
  const server = toText(platform.storage.get('sysWebUrl'))
  const attempts = records.map(
    ({ id, row: { certNumId, followupDate, divisionId }, form }): UploadAttempt => {
      const sent = Object.entries({ certNumId, followupDate, ...form }).filter(
        ([, value]) => !isPicture(value),
      )
      return {
        ...{ id: Number(id), kind: name, fields, sent: Object.fromEntries(sent) },
        ...{ server, divisionId: toText(divisionId) },
      }
    },
  )
  return saveUploadAttempts(table, attempts)
}

/** Nobody has to ask for the record later: a refused one doesn't exist, an accepted one has its identifier. */
const isSettled = ({ ifUnanswered }: UploadKind, { result, sent }: MatchedResult) =>
  !sent.isNew || ifUnanswered === 'send-again' || isFailItem(result) || !isBlank(getItemData(result).id)

export async function sendRecords(
  name: UploadKindName,
  kind: UploadKind,
  records: readonly SentRecord[],
  options: UploadOptions,
): Promise<TransferResult> {
  const { table }: RecordKind = recordKinds[name]
  const forget = async (sent: readonly SentRecord[]) => {
    const ids = sent.map(({ id }) => Number(id))
    if (table) await releaseDoubtfulRows(table, ids)
  }
  const toItem = (sent: SentRecord) => {
    const form = sent.isNew || options.replacesInputter ? { ...sent.form, ...options.inputter } : sent.form
    // Earlier versions stored records under the server's names.
    const own = withLocalKeys(name, form)
    return { sent, item: withServerKeys(name, kind.toItem?.(own, sent.row) ?? own) }
  }

  const done: TransferResult = { results: [], answers: [], unmatched: 0, clashing: [], unsent: records }
  for (const portion of splitIntoBatches(records.map(toItem), ({ item }) => item)) {
    const sent = portion.map((one) => one.sent)
    const takeBack = await rememberAttempts(name, kind, sent)
    const items = portion.map(({ item }) => item)
    const reply = await send(kind, items, options)
    if (!Array.isArray(reply)) {
      if (!mayHaveArrived(reply.why)) await takeBack()
      return { ...done, failure: reply }
    }
    const results = reply.map((result) => ({ ...result, data: withLocalKeys(name, getItemData(result)) }))
    const { pairs, unmatched } = pairUploadResults(results, sent, kind.keyOf, kind.keepsOrder)
    const clashing = await getRecordStore(name).write(kind, pairs)
    const clashes = new Set(clashing.map(({ row }) => row.id))
    await forget(
      pairs
        .filter((answer) => isSettled(kind, answer))
        .flatMap((answer) => (clashes.has(answer.sent.id) ? [] : answer.sent)),
    )
    const accepted = pairs.filter(({ result }) => !isFailItem(result)).map((answer) => answer.sent)
    // A part of these may still be in doubt.
    if (kind.confirmed) await rememberAttempts(name, kind, accepted)
    done.results.push(...results.filter((result) => !isInconclusive(result)))
    done.answers.push(...pairs)
    done.unmatched += unmatched.length
    done.clashing.push(...clashing)
    done.unsent = done.unsent.slice(portion.length)
    options.onProgress?.(records.length - done.unsent.length)
  }
  if (done.unmatched) {
    console.warn(
      `[上传回写] ${done.unmatched} 条服务端结果无法对位本地行（业务键缺失或同键歧义），状态未回写；请先执行一次数据同步核对后再处理，勿直接重复上传（重复上传会在服务端产生重复记录）`,
    )
  }
  return done
}
