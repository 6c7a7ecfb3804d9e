/**
 * Requests to the stored server address. Shows failures to the doctor, and then returns undefined. A successful reply
 * without data returns null.
 */
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { type HttpReply, NotSentError, platform } from '@/platform'
import { withPasswordHint } from './credentials'

export interface ApiReply<Data = unknown> {
  /** 200 means success. */
  code: number
  /** The server's message, such as the reason for a refusal. */
  msg?: string
  data: Data
}

/**
 * Why a request has no result:
 * - refused: the server has rejected it.
 * - busy: the server is overloaded, or a reverse proxy has rejected the request.
 * - not-sent: the request can't have reached the server.
 * - no-answer: no reply came, but the server may have carried out the request.
 * - unclear: the reply doesn't say whether the server has carried it out.
 */
export type FailureReason = 'refused' | 'busy' | 'not-sent' | 'no-answer' | 'unclear'

/** Whether the server may have carried out the request. */
export const mayHaveReachedServer = (failure: FailureReason): boolean =>
  failure === 'no-answer' || failure === 'unclear'

export interface RequestOptions {
  /** Path below the stored server address. */
  url: string
  method?: 'GET' | 'POST'
  /** The body of a POST, or the query parameters of a GET. */
  data?: Readonly<Record<string, unknown>> | readonly unknown[]
  /** Content type JSON, unless another one is set. */
  header?: Record<string, string>
  /** In milliseconds. Defaults to the application's usual timeout. */
  timeout?: number
  /** Shows no message, and throws if no reply came. */
  silent?: boolean
  /** Receives the message of a failure, instead of the usual toast. */
  tell?: (text: string, failure: FailureReason) => void
  /** Whether the reply means success. By default, `code` has to be 200. */
  accepts?: (reply: Partial<ApiReply>) => boolean
  /** Resolves with the whole reply instead of its data. */
  returnFullResponse?: boolean
}

export type AddressKey = 'sysWebUrl' | 'pcWebUrl'

const MISSING_ADDRESS_MESSAGES: Record<AddressKey, string> = {
  sysWebUrl: '未配置服务器地址',
  // Many devices have no address of the client server until the doctor types one.
  pcWebUrl: '请先在右上角菜单的“上传地址”中填写客户端的地址',
}

export function getBaseAddress(key: AddressKey): string {
  const address = platform.storage.get(key)
  if (!address) throw new Error(MISSING_ADDRESS_MESSAGES[key])
  return key === 'sysWebUrl' ? `${address}/korvel-sys` : String(address)
}

function toQueryString(data: RequestOptions['data'] = {}): string {
  const query = new URLSearchParams(Object.entries(data).map(([name, value]) => [name, String(value ?? '')]))
  return String(query) && `?${query}`
}

/**
 * Reply codes that don't tell whether the request was carried out: success in an unexpected notation, timeouts, and
 * failures of a gateway.
 */
const UNCLEAR_REPLY_CODES = ['200', '0', '408', '502', '504']

function getFailureReason({ code }: Partial<ApiReply>, status: number): FailureReason {
  if (code !== undefined) {
    if (['429', '503'].includes(String(code))) return 'busy'
    return UNCLEAR_REPLY_CODES.includes(String(code)) ? 'unclear' : 'refused'
  }
  // A reply without a code comes from a reverse proxy. Its 503 counts as unclear, because the server may already have
  // started on the request.
  if (status === 404) return 'refused'
  return status >= 400 && status < 500 && status !== 408 ? 'busy' : 'unclear'
}

function getFailureText({ code, msg }: Partial<ApiReply>, status: number): string {
  // Skips the message of a reply with code "200": it reports a success, not a failure.
  if (msg && String(code) !== '200') return withPasswordHint(translateError(msg))
  const statusCode = [Number(code), status].find((candidate) => candidate >= 400)
  return statusCode ? `请求失败：${translateError({ statusCode })}` : '请求失败'
}

/**
 * Returns why no reply came. If the server can't be reached, also asks the doctor to check its address, which can differ
 * from network to network.
 */
export function explainMissingReply(error: unknown): string {
  const [, address] = /unreachable (\S+)/.exec(errorText(error)) ?? []
  return address
    ? `连不上服务器 ${address}；网络正常时请在右上角菜单的“上传地址”中修改`
    : translateError(error)
}

export async function request<Result = unknown>(
  options: RequestOptions,
  addressKey: AddressKey = 'sysWebUrl',
): Promise<Result | undefined> {
  const { url, method = 'GET', data, header, silent, returnFullResponse } = options
  const isSuccess = options.accepts ?? (({ code }) => code === 200)
  const fullUrl = `${getBaseAddress(addressKey)}${url}${method === 'GET' ? toQueryString(data) : ''}`
  const onFailure = options.tell ?? (silent ? () => {} : (text: string) => $toast(text))
  let httpReply: HttpReply
  try {
    httpReply = await platform.http.request({
      url: fullUrl,
      method,
      headers: header,
      body: method === 'GET' ? undefined : (data ?? {}),
      timeout: options.timeout,
    })
  } catch (error) {
    if (silent) throw error
    const failureReason = error instanceof NotSentError ? 'not-sent' : 'no-answer'
    return void onFailure(explainMissingReply(error) || '请求失败，请检查网络环境', failureReason)
  }
  const { data: body, status } = httpReply
  const reply: Partial<ApiReply> = isRecord(body) ? body : {}
  if (isSuccess(reply)) return (returnFullResponse ? reply : (reply.data ?? null)) as Result
  console.error('请求失败', url, reply.msg)
  onFailure(getFailureText(reply, status), getFailureReason(reply, status))
}
