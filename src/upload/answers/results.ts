/** The server's answer to an upload: one result for each record, in any order. */
import { isBlank, isRecord } from '@/common/values'
import { readServerId, type StoredRecord } from '@/records/stored'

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

export interface AdaptedUploadReply {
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
  return 'id' in record ? { ...record, id: readServerId(record) } : record
}

/** Neither a refusal nor a sign that the server has the record. */
export const saysNothing = (result: UploadResultItem): boolean =>
  isBlank(result.code) && isBlank(result.success) && !Object.keys(getItemData(result)).length

/** Without results that came twice. Only an identifier tells that two are about the same record. */
export function withoutDoubles(results: readonly UploadResultItem[]): UploadResultItem[] {
  const known = new Set<string>()
  return results.filter((result) => {
    if (!getItemData(result).id) return true
    const content = JSON.stringify(result)
    return !known.has(content) && known.add(content)
  })
}

export function extractUploadFailMsg(item: UploadResultItem): string {
  const inner = isRecord(item.data) ? item.data.failMsg : ''
  const texts = [inner, item.failMsg, item.msg, item.message]
  return texts.filter((one) => typeof one === 'string').find(Boolean) ?? ''
}
