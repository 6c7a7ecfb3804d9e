/**
 * Requests to the platform that sells food and medicine. Its token is stored until shortly before it expires. If the
 * platform refuses the token, the request is repeated once with a new one.
 */

import { errorText } from '@/common/errors'
import { isRecord, toText } from '@/common/values'
import { getSetOptions } from '@/config/cache'
import { type HttpReply, type HttpRequest, NotSentError, platform } from '@/platform'

export interface DietaryPlatformConfig {
  url: string
  appid: string
  appsecret: string
}

/** Address and secret have no default: each installation has its own. */
export const DEFAULT_KORVEL_CONFIG: Readonly<DietaryPlatformConfig> = {
  url: '',
  appid: 'kvappsuifang',
  appsecret: '',
}

const API_PATHS = { LOGIN: '/outapi/get_token' }
const STORAGE_KEYS = { TOKEN: 'kvo_api_token', EXP_TIME: 'kvo_api_exp_time' }
const TOKEN_EXPIRY_MARGIN_SECONDS = 300
const TOKEN_TIMEOUT_MS = 20_000
const TOKEN_REFUSED_CODES = [400, 410003]

export interface DietaryPlatformReply<Data = unknown> {
  /** 200 means success. */
  status: number
  msg?: string
  data: Data
}

/** Thrown when the platform may have carried out the request, although no valid reply came. */
export class UnansweredError extends Error {}

export function getKorvelConfig(): DietaryPlatformConfig {
  const { korvelSystemConfig, kvoBaseUrl } = getSetOptions()
  const storedConfig = isRecord(korvelSystemConfig) ? korvelSystemConfig : { url: korvelSystemConfig }
  const config = {
    url: toText(storedConfig.url || kvoBaseUrl || DEFAULT_KORVEL_CONFIG.url),
    appid: toText(storedConfig.appid || DEFAULT_KORVEL_CONFIG.appid),
    appsecret: toText(storedConfig.appsecret || DEFAULT_KORVEL_CONFIG.appsecret),
  }
  return { ...config, url: config.url.trim().replace(/\/+$/, '') }
}

export const getKvoBaseUrl = (): string => getKorvelConfig().url

export function isTokenValid(): boolean {
  const expirySeconds = Number(platform.storage.get(STORAGE_KEYS.EXP_TIME))
  return (
    !!platform.storage.get(STORAGE_KEYS.TOKEN) &&
    Math.floor(Date.now() / 1000) < expirySeconds - TOKEN_EXPIRY_MARGIN_SECONDS
  )
}

export function logoutKvo(): void {
  for (const key of Object.values(STORAGE_KEYS)) platform.storage.remove(key)
}

async function sendRequest(request: HttpRequest): Promise<HttpReply> {
  if (!URL.canParse(getKvoBaseUrl())) throw new NotSentError('请先在设置中填写正确的药食同源平台地址')
  return platform.http.request(request)
}

async function fetchAndStoreToken(): Promise<string> {
  const { url, ...body } = getKorvelConfig()
  const { status, data } = await sendRequest({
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

let pendingTokenRequest: Promise<string> | undefined

/** Returns the stored token or fetches one. Parallel calls share one request. */
export async function getKvoToken(): Promise<string> {
  if (isTokenValid()) return toText(platform.storage.get(STORAGE_KEYS.TOKEN))
  pendingTokenRequest ??= fetchAndStoreToken().finally(() => {
    pendingTokenRequest = undefined
  })
  return pendingTokenRequest
}

interface DietaryPlatformRequest {
  /** Path below the platform's address. */
  url: string
  method?: 'GET' | 'PUT' | 'POST'
  /** Query parameters of a GET, otherwise the body. A function gets the token, to encrypt data with it. */
  data?: object | ((token: string) => object)
  header?: Record<string, string>
  /** In milliseconds. Defaults to the application's usual timeout. */
  timeout?: number
}

function toHttpRequest(
  { url, method = 'GET', data, header, timeout }: DietaryPlatformRequest,
  token: string,
): HttpRequest {
  const payload = typeof data === 'function' ? data(token) : data
  const hasQuery = method === 'GET' && payload
  const query = hasQuery
    ? `?${new URLSearchParams(Object.entries(payload).map(([k, v]) => [k, String(v)]))}`
    : ''
  return {
    url: `${getKvoBaseUrl()}${url}${query}`,
    method,
    // "authori-zation" is how the platform spells this header.
    headers: { 'authori-zation': `Bearer ${token}`, 'Platform-type': '2', 'Form-type': 'sfapp', ...header },
    ...(method !== 'GET' && { body: payload ?? {} }),
    timeout,
  }
}

/** Returns the platform's whole reply, also if its `status` reports a failure. */
export async function kvoRequest<Data = unknown>(
  request: DietaryPlatformRequest,
  isRetry = false,
): Promise<DietaryPlatformReply<Data>> {
  // Reports a missing token as `NotSentError`, because the request itself was never sent.
  const token = await getKvoToken().catch((error) => {
    throw new NotSentError(errorText(error), { cause: error })
  })
  const httpRequest = toHttpRequest(request, token)
  let httpReply: HttpReply
  try {
    httpReply = await sendRequest(httpRequest)
  } catch (error) {
    if (error instanceof NotSentError) throw error
    throw new UnansweredError(errorText(error), { cause: error })
  }
  const { status, data } = httpReply
  // A 4xx other than 408 means that a reverse proxy has rejected the request. After other statuses, the platform may
  // have carried it out.
  if (status !== 200) {
    const isRejected = status >= 400 && status < 500 && status !== 408
    const failure = new (isRejected ? Error : UnansweredError)(`Request failed with status ${status}`)
    throw Object.assign(failure, { statusCode: status })
  }
  if (!isRecord(data) || typeof data.status !== 'number') throw new UnansweredError('平台的答复无法识别')
  if (TOKEN_REFUSED_CODES.includes(data.status) && !isRetry) {
    // Keeps the token if another request has already replaced the refused one.
    if (platform.storage.get(STORAGE_KEYS.TOKEN) === token) logoutKvo()
    return kvoRequest<Data>(request, true)
  }
  return {
    ...data,
    msg: typeof data.msg === 'string' ? data.msg : '',
  } as unknown as DietaryPlatformReply<Data>
}
