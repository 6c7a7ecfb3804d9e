/**
 * Calls to the server whose address was stored at the last synchronisation. A failure is told to the doctor here:
 * callers get nothing then, and only have to test the result.
 */
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { NotSentError, platform } from '@/platform'

export interface ApiReply<Data = unknown> {
  /** 200 is success. */
  code: number
  /** Why the server refused. */
  msg?: string
  data: Data
}

/**
 * Why there is no result: the server said no, it can't have seen the request, or nobody knows whether it did what it
 * was asked.
 */
export type Failure = 'refused' | 'not-sent' | 'no-answer'

export interface RequestOptions {
  /** Appended to the stored address. */
  url: string
  method?: 'GET' | 'POST'
  /** The body of a POST, the parameters of a GET. */
  data?: Readonly<Record<string, unknown>>
  /** JSON is the content type when left out. */
  header?: Record<string, string>
  /** Shows nothing, and fails when there was no reply. */
  silent?: boolean
  /** Takes the text of a failure, which is a toast otherwise. */
  tell?: (text: string, failure: Failure) => void
  /** Whether a reply means success; 200 does when this is left out. */
  accepts?: (reply: Partial<ApiReply>) => boolean
  /** Resolves with the whole reply instead of its data. */
  returnFullResponse?: boolean
}

function baseAddress(key: string): string {
  const address = platform.storage.get(key)
  if (!address) throw new Error('未配置服务器地址')
  return key === 'sysWebUrl' ? `${address}/korvel-sys` : String(address)
}

function toQuery(data: RequestOptions['data'] = {}): string {
  const query = new URLSearchParams(Object.entries(data).map(([name, value]) => [name, String(value ?? '')]))
  return query.size ? `?${query}` : ''
}

/** Codes of success in another form, and those of a gateway that gave up waiting while the server may be at work. */
const SAY_NOTHING = ['200', '0', '408', '502', '504']

/** Whether the server itself has said no. A reply in other words comes from what stands in front of it. */
const isRefusal = ({ code }: Partial<ApiReply>) => code !== undefined && !SAY_NOTHING.includes(String(code))

export async function request<Result = unknown>(
  options: RequestOptions,
  baseKey = 'sysWebUrl',
): Promise<Result | undefined> {
  const { url, method = 'GET', data, header, silent, returnFullResponse } = options
  const accepts = options.accepts ?? (({ code }) => code === 200)
  const address = `${baseAddress(baseKey)}${url}${method === 'GET' ? toQuery(data) : ''}`
  const tell: NonNullable<RequestOptions['tell']> = silent
    ? () => {}
    : (options.tell ?? ((text) => $toast(text)))
  let body: unknown
  try {
    const reply = await platform.http.request({
      url: address,
      method,
      headers: header,
      body: method === 'GET' ? undefined : (data ?? {}),
    })
    body = reply.data
  } catch (error) {
    if (silent) throw error
    const failure = error instanceof NotSentError ? 'not-sent' : 'no-answer'
    return void tell(translateError(error) || '请求失败，请检查网络环境', failure)
  }
  const reply: Partial<ApiReply> = isRecord(body) ? body : {}
  if (accepts(reply)) return (returnFullResponse ? reply : reply.data) as Result
  console.error('请求失败', url, reply.msg)
  tell(reply.msg ? translateError(reply.msg) : '请求失败', isRefusal(reply) ? 'refused' : 'no-answer')
}
