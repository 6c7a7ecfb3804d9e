/**
 * The platform that sells food and medicine. Its token is asked for when it is needed and kept until shortly before it
 * expires; when the platform refuses it, a request goes out once more with a new one.
 */

import { errorText } from '@/common/errors'
import { isRecord, toText } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { type HttpReply, type HttpRequest, NotSentError, platform } from '@/platform'

export interface KorvelConfig {
  url: string
  appid: string
  appsecret: string
}

/** Address and secret belong to an installation: its settings say them. */
export const DEFAULT_KORVEL_CONFIG: Readonly<KorvelConfig> = { url: '', appid: 'kvappsuifang', appsecret: '' }

const API_PATHS = { LOGIN: '/outapi/get_token' }
const STORAGE_KEYS = { TOKEN: 'kvo_api_token', EXP_TIME: 'kvo_api_exp_time' }
const MARGIN_SECONDS = 300
const TOKEN_TIMEOUT_MS = 20_000
const REFUSES_TOKEN = [400, 410003]

export interface KvoReply<Data = unknown> {
  /** 200 is success. */
  status: number
  msg?: string
  data: Data
}

/** The platform may have done what it was asked all the same. */
export class UnansweredError extends Error {}

export function getKorvelConfig(): KorvelConfig {
  const { korvelSystemConfig, kvoBaseUrl } = getSetOptions()
  const given = isRecord(korvelSystemConfig) ? korvelSystemConfig : { url: korvelSystemConfig }
  const config = {
    url: toText(given.url || kvoBaseUrl || DEFAULT_KORVEL_CONFIG.url),
    appid: toText(given.appid || DEFAULT_KORVEL_CONFIG.appid),
    appsecret: toText(given.appsecret || DEFAULT_KORVEL_CONFIG.appsecret),
  }
  return { ...config, url: config.url.trim().replace(/\/+$/, '') }
}

export const getKvoBaseUrl = (): string => getKorvelConfig().url

export function isTokenValid(): boolean {
  const expires = Number(platform.storage.get(STORAGE_KEYS.EXP_TIME))
  return (
    !!platform.storage.get(STORAGE_KEYS.TOKEN) && Math.floor(Date.now() / 1000) < expires - MARGIN_SECONDS
  )
}

export function logoutKvo(): void {
  for (const key of Object.values(STORAGE_KEYS)) platform.storage.remove(key)
}

async function send(request: HttpRequest): Promise<HttpReply> {
  if (!URL.canParse(getKvoBaseUrl())) throw new NotSentError('请先在设置中填写正确的药食同源平台地址')
  return platform.http.request(request)
}

async function fetchToken(): Promise<string> {
  const { url, ...body } = getKorvelConfig()
  const { status, data } = await send({
    url: `${url}${API_PATHS.LOGIN}`,
    method: 'POST',
    body,
    timeout: TOKEN_TIMEOUT_MS,
  })
  if (status !== 200) throw new Error(`Login failed: HTTP ${status}`)
  const reply = isRecord(data) ? data : {}
  const { token, exp_time } = isRecord(reply.data) ? reply.data : {}
  if (reply.status !== 200 || !token) throw new Error(toText(reply.msg) || 'Login failed: Invalid status')
  platform.storage.set(STORAGE_KEYS.TOKEN, toText(token))
  platform.storage.set(STORAGE_KEYS.EXP_TIME, exp_time)
  return toText(token)
}

let fetching: Promise<string> | undefined

/** Whoever needs a token while one is on its way gets the same. */
export async function getKvoToken(): Promise<string> {
  if (isTokenValid()) return toText(platform.storage.get(STORAGE_KEYS.TOKEN))
  fetching ??= fetchToken().finally(() => {
    fetching = undefined
  })
  return fetching
}

interface KvoRequest {
  /** A path below the platform's address. */
  url: string
  method?: 'GET' | 'PUT' | 'POST'
  /** Parameters of a GET, else the body. What depends on the token is made for the one that goes out with it. */
  data?: object | ((token: string) => object)
  header?: Record<string, string>
  /** Milliseconds; the application's usual limit when left out. */
  timeout?: number
}

function toHttp({ url, method = 'GET', data, header, timeout }: KvoRequest, token: string): HttpRequest {
  const content = typeof data === 'function' ? data(token) : data
  const isQuery = method === 'GET' && content
  const query = isQuery
    ? `?${new URLSearchParams(Object.entries(content).map(([k, v]) => [k, String(v)]))}`
    : ''
  return {
    url: `${getKvoBaseUrl()}${url}${query}`,
    method,
    // The platform's own spelling.
    headers: { 'authori-zation': `Bearer ${token}`, 'Platform-type': '2', 'Form-type': 'sfapp', ...header },
    ...(method !== 'GET' && { body: content ?? {} }),
    timeout,
  }
}

/** Answers the whole reply, whatever its status. */
export async function kvoRequest<Data = unknown>(
  request: KvoRequest,
  isRetry = false,
): Promise<KvoReply<Data>> {
  // Until here the platform has been asked for nothing.
  const token = await getKvoToken().catch((error) => {
    throw new NotSentError(errorText(error), { cause: error })
  })
  const message = toHttp(request, token)
  let answer: HttpReply
  try {
    answer = await send(message)
  } catch (error) {
    if (error instanceof NotSentError) throw error
    throw new UnansweredError(errorText(error), { cause: error })
  }
  const { status, data } = answer
  // What stands before the platform says 4xx by itself; with any other status nobody knows how far it got.
  if (status !== 200) {
    const isRefusal = status >= 400 && status < 500 && status !== 408
    const failure = new (isRefusal ? Error : UnansweredError)(`Request failed with status ${status}`)
    throw Object.assign(failure, { statusCode: status })
  }
  if (!isRecord(data) || typeof data.status !== 'number') throw new UnansweredError('平台的答复无法识别')
  if (REFUSES_TOKEN.includes(data.status) && !isRetry) {
    // Another request may have fetched a new one meanwhile.
    if (platform.storage.get(STORAGE_KEYS.TOKEN) === token) logoutKvo()
    return kvoRequest<Data>(request, true)
  }
  return { ...data, msg: typeof data.msg === 'string' ? data.msg : '' } as unknown as KvoReply<Data>
}
