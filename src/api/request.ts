/**
 * Calls to the server whose address was stored at the last synchronisation. A failure is told to the doctor here:
 * callers get undefined then, and only have to test the result. A server that has nothing to give answers with null.
 */
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { type HttpReply, NotSentError, platform } from '@/platform'
import { withPasswordHint } from './credentials'

export interface ApiReply<Data = unknown> {
  /** 200 is success. */
  code: number
  /** Why the server refused. */
  msg?: string
  data: Data
}

/**
 * Why there is no result: the server said no, it was too busy or something in front of it kept the request from it, the
 * request can't have left, or nobody knows whether it did what it was asked, because nothing came back or nothing that can
 * be understood.
 */
export type FailureReason = 'refused' | 'busy' | 'not-sent' | 'no-answer' | 'unclear'

/** Whether the server may have done it all the same. */
export const mayHaveArrived = (failure: FailureReason): boolean =>
  failure === 'no-answer' || failure === 'unclear'

export interface RequestOptions {
  /** Appended to the stored address. */
  url: string
  method?: 'GET' | 'POST'
  /** The body of a POST, the parameters of a GET. */
  data?: Readonly<Record<string, unknown>> | readonly unknown[]
  /** JSON is the content type when left out. */
  header?: Record<string, string>
  /** Milliseconds; the application's usual limit when left out. */
  timeout?: number
  /** Shows nothing, and fails when there was no reply. */
  silent?: boolean
  /** Takes the text of a failure, which is a toast otherwise. */
  tell?: (text: string, failure: FailureReason) => void
  /** Whether a reply means success; 200 does when this is left out. */
  accepts?: (reply: Partial<ApiReply>) => boolean
  /** Resolves with the whole reply instead of its data. */
  returnFullResponse?: boolean
}

export type AddressKey = 'sysWebUrl' | 'pcWebUrl'

const WITHOUT_ADDRESS: Record<AddressKey, string> = {
  sysWebUrl: '未配置服务器地址',
  // Not every device has one before somebody types it.
  pcWebUrl: '请先在右上角菜单的“上传地址”中填写客户端的地址',
}

export function getBaseAddress(key: AddressKey): string {
  const address = platform.storage.get(key)
  if (!address) throw new Error(WITHOUT_ADDRESS[key])
  return key === 'sysWebUrl' ? `${address}/korvel-sys` : String(address)
}

function toQuery(data: RequestOptions['data'] = {}): string {
  const query = new URLSearchParams(Object.entries(data).map(([name, value]) => [name, String(value ?? '')]))
  return String(query) && `?${query}`
}

/** Codes of success in another form, and those of a gateway that gave up waiting while the server may be at work. */
const SAY_NOTHING = ['200', '0', '408', '502', '504']

function whyNot({ code }: Partial<ApiReply>, status: number): FailureReason {
  if (code !== undefined) {
    if (['429', '503'].includes(String(code))) return 'busy'
    return SAY_NOTHING.includes(String(code)) ? 'unclear' : 'refused'
  }
  // What stands in front of the server answers with a status alone. After a 503 nobody knows how far the server had come.
  if (status === 404) return 'refused'
  return status >= 400 && status < 500 && status !== 408 ? 'busy' : 'unclear'
}

function explain({ code, msg }: Partial<ApiReply>, status: number): string {
  // With a text for a code the words speak of a success that isn't understood.
  if (msg && String(code) !== '200') return withPasswordHint(translateError(msg))
  const statusCode = [Number(code), status].find((one) => one >= 400)
  return statusCode ? `请求失败：${translateError({ statusCode })}` : '请求失败'
}

/** Why there was no answer. From elsewhere, one server may have another address than the latest synchronisation used. */
export function explainNoAnswer(error: unknown): string {
  const [, address] = /unreachable (\S+)/.exec(errorText(error)) ?? []
  return address
    ? `连不上服务器 ${address}；网络正常时请在右上角菜单的“上传地址”中修改`
    : translateError(error)
}

export async function request<Result = unknown>(
  options: RequestOptions,
  baseKey: AddressKey = 'sysWebUrl',
): Promise<Result | undefined> {
  const { url, method = 'GET', data, header, silent, returnFullResponse } = options
  const accepts = options.accepts ?? (({ code }) => code === 200)
  const address = `${getBaseAddress(baseKey)}${url}${method === 'GET' ? toQuery(data) : ''}`
  const tell = options.tell ?? (silent ? () => {} : (text: string) => $toast(text))
  let answer: HttpReply
  try {
    answer = await platform.http.request({
      url: address,
      method,
      headers: header,
      body: method === 'GET' ? undefined : (data ?? {}),
      timeout: options.timeout,
    })
  } catch (error) {
    if (silent) throw error
    const failure = error instanceof NotSentError ? 'not-sent' : 'no-answer'
    return void tell(explainNoAnswer(error) || '请求失败，请检查网络环境', failure)
  }
  const { data: body, status } = answer
  const reply: Partial<ApiReply> = isRecord(body) ? body : {}
  if (accepts(reply)) return (returnFullResponse ? reply : (reply.data ?? null)) as Result
  console.error('请求失败', url, reply.msg)
  tell(explain(reply, status), whyNot(reply, status))
}
