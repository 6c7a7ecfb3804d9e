/** Reads the server's reply to an upload, which has one result for each record, in any order. */
import { isBlank, isRecord } from '@/common/values'
import { getServerId, type StoredRecord } from '@/records/stored-record'

export interface UploadResultItem {
  /** "1" means refused. */
  code?: string | number | null
  /** Ignored if there is a code. */
  success?: boolean
  failMsg?: string
  msg?: string
  message?: string
  /** The server's version of the record, under one of two keys. */
  data?: unknown
  result?: unknown
}

interface AdaptedUploadReply {
  ok: boolean
  msg: string
  resultList: UploadResultItem[]
}

/** Accepts a whole reply or only its data. */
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
  const possibleLists = isRecord(body) ? [body.resultList, body.list, body.data, body.records] : [body]
  // Replaces gaps by empty results, because some results are matched by their position.
  return {
    ok,
    msg,
    resultList: (possibleLists.find(Array.isArray) ?? []).map((one) => (isRecord(one) ? one : {})),
  }
}

export const isFailItem = ({ code, success }: UploadResultItem): boolean =>
  isBlank(code) ? success === false : String(code) === '1'

export function getItemData({ data, result }: UploadResultItem): StoredRecord {
  const record = data ?? result
  if (!isRecord(record)) return {}
  return 'id' in record ? { ...record, id: getServerId(record) } : record
}

/** A server error doesn't count as a refusal, because the server may have stored the record before the error. */
const isServerError = (result: UploadResultItem) =>
  /^[45]\d\d$/.test(String(result.code)) && isBlank(getItemData(result).id)

/** Whether the result neither accepts nor refuses the record. */
export const isInconclusive = (result: UploadResultItem): boolean =>
  isServerError(result) ||
  (isBlank(result.code) && isBlank(result.success) && !Object.keys(getItemData(result)).length)

/** A result without record data can only be matched by its position. */
function hasNoRecordData(result: UploadResultItem): boolean {
  const { failMsg, ...record } = getItemData(result)
  return Object.values(record).every(isBlank)
}

/**
 * If there are more results than records, removes duplicates. Results without record data all look alike, so only those
 * beyond the number of records are removed.
 */
export function omitDuplicateResults(
  results: readonly UploadResultItem[],
  sentCount: number,
): UploadResultItem[] {
  if (results.length <= sentCount) return [...results]
  const serializedResults = results.map((result) => JSON.stringify(result))
  return results
    .filter((result, i) => hasNoRecordData(result) || serializedResults.indexOf(serializedResults[i]!) === i)
    .filter((result, i) => i < sentCount || !hasNoRecordData(result))
}

/** Some servers return a stack trace as the reason. */
const MAX_REASON_LENGTH = 200
export const shortenReason = (reason: string): string => reason.slice(0, MAX_REASON_LENGTH)

export function extractUploadFailMsg(item: UploadResultItem): string {
  const reasonInData = isRecord(item.data) ? item.data.failMsg : ''
  const possibleReasons = [reasonInData, item.failMsg, item.msg, item.message]
  return shortenReason(possibleReasons.filter((one) => typeof one === 'string').find(Boolean) ?? '')
}
