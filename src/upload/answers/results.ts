/** The server's answer to an upload: one result for each record, in any order. */
import { isBlank, isRecord } from '@/common/values'
import { getServerId, type StoredRecord } from '@/records/stored'

export interface UploadResultItem {
  /** "1" is a refusal. */
  code?: string | number | null
  /** Counts only without a code. */
  success?: boolean
  failMsg?: string
  msg?: string
  message?: string
  /** The record as the server holds it now. */
  data?: unknown
  result?: unknown
}

interface AdaptedUploadReply {
  ok: boolean
  msg: string
  resultList: UploadResultItem[]
}

/** Takes a whole reply or its data alone. */
export function adaptUploadResult(reply: unknown): AdaptedUploadReply {
  let body = reply
  let ok = true
  let msg = ''
  if (isRecord(reply) && ['code', 'success', 'msg', 'message'].some((name) => name in reply)) {
    if ('code' in reply) ok = ['200', '0'].includes(String(reply.code))
    if ('success' in reply) ok = Boolean(reply.success)
    msg = String(reply.msg || reply.message || '')
    if ('data' in reply) body = reply.data
  }
  const lists = isRecord(body) ? [body.resultList, body.list, body.data, body.records] : [body]
  // A gap keeps its place, because some results are told by their order alone.
  return { ok, msg, resultList: (lists.find(Array.isArray) ?? []).map((one) => (isRecord(one) ? one : {})) }
}

export const isFailItem = ({ code, success }: UploadResultItem): boolean =>
  isBlank(code) ? success === false : String(code) === '1'

export function getItemData({ data, result }: UploadResultItem): StoredRecord {
  const record = data ?? result
  if (!isRecord(record)) return {}
  return 'id' in record ? { ...record, id: getServerId(record) } : record
}

/** It is no refusal either: the server may have failed after it had stored the record. */
const tellsOfError = (result: UploadResultItem) =>
  /^[45]\d\d$/.test(String(result.code)) && isBlank(getItemData(result).id)

/** Neither a refusal nor a sign that the server has the record. */
export const isInconclusive = (result: UploadResultItem): boolean =>
  tellsOfError(result) ||
  (isBlank(result.code) && isBlank(result.success) && !Object.keys(getItemData(result)).length)

/** Only its place among the others can tell whose it is. */
function isNameless(result: UploadResultItem): boolean {
  const { failMsg, ...record } = getItemData(result)
  return Object.values(record).every(isBlank)
}

/**
 * When there are more results than records, without those that came twice. Nameless ones are alike without being
 * doubles: of these, what stands behind the last record is too much.
 */
export function omitDuplicateResults(results: readonly UploadResultItem[], sent: number): UploadResultItem[] {
  if (results.length <= sent) return [...results]
  const contents = results.map((result) => JSON.stringify(result))
  return results
    .filter((result, i) => isNameless(result) || contents.indexOf(contents[i]!) === i)
    .filter((result, i) => i < sent || !isNameless(result))
}

/** Some servers tell where in their code they failed. */
const LONGEST_REASON = 200
export const shortenReason = (reason: string): string => reason.slice(0, LONGEST_REASON)

export function extractUploadFailMsg(item: UploadResultItem): string {
  const inner = isRecord(item.data) ? item.data.failMsg : ''
  const texts = [inner, item.failMsg, item.msg, item.message]
  return shortenReason(texts.filter((one) => typeof one === 'string').find(Boolean) ?? '')
}
