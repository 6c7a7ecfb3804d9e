/**
 * Sends requests to the servers. These often use plain HTTP in a local network, which browsers forbid to secure pages.
 * So the application's own host forwards the requests, to the origins that it allows.
 */
import { parseExactJson } from '../exact-json'
import { type HttpReply, type HttpRequest, type HttpService, NotSentError } from '../index'

const DEFAULT_TIMEOUT_MS = 120_000
const PICTURE_TIMEOUT_MS = 15_000

function fetchThroughHost(url: string, request: RequestInit): Promise<Response> {
  const { origin, href } = new URL(url, url.startsWith('/') ? location.origin : undefined)
  if (origin === location.origin) return fetch(href, request)
  // Sent as a header, because web servers log addresses, and these can contain ID numbers.
  const headers = { ...request.headers, 'x-relay-to': href }
  // Without `no-store`, browsers hold a request back until an earlier one to the same address is answered.
  return fetch('/relay', { ...request, headers, cache: 'no-store' })
}

/** Reasons that the host sends in the `x-relay-error` header. */
const NOT_SENT_REASONS = ['refused', 'too-large', 'unreachable', 'not-taken']
const NO_REPLY_REASONS = ['unreachable', 'no-reply', 'timeout']

function createRelayError(reason: string, url: string, text: string): Error {
  const ErrorClass = NOT_SENT_REASONS.includes(reason) ? NotSentError : Error
  const { origin } = new URL(url)
  if (NO_REPLY_REASONS.includes(reason)) return new ErrorClass(`request:fail ${reason} ${origin} ${text}`)
  if (reason === 'refused') {
    return new ErrorClass(`不能访问 ${origin}：这个服务器地址不在允许的范围内，请联系管理员添加。`)
  }
  return new ErrorClass(JSON.parse(text).message)
}

/** Calls `onProgress` whenever data has arrived. Uses a reader, because some browsers can't iterate over a response. */
async function readResponseText({ body }: Response, onProgress: () => void): Promise<string> {
  const reader = body?.getReader()
  const decoder = new TextDecoder()
  let text = ''
  let chunk: Uint8Array | undefined
  do {
    onProgress()
    chunk = (await reader?.read())?.value
    text += decoder.decode(chunk, { stream: !!chunk })
  } while (chunk)
  return text
}

/**
 * With this ID, the host forwards a request only once, even if the browser repeats it over a bad connection. Earlier
 * versions of the host know only `x-request-id`.
 */
function createRequestIdHeaders(): Record<string, string> {
  const id = crypto.randomUUID()
  return { 'x-relay-id': id, 'x-request-id': id }
}

async function sendRequest(
  { url, method = 'GET', body, headers }: HttpRequest,
  signal: AbortSignal,
  onProgress: () => void,
) {
  const response = await fetchThroughHost(url, {
    method,
    headers: {
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...(method !== 'GET' && createRequestIdHeaders()),
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
  })
  return { response, text: await readResponseText(response, onProgress) }
}

async function fetchPicture(url: string): Promise<string> {
  const response = await fetchThroughHost(url, { signal: AbortSignal.timeout(PICTURE_TIMEOUT_MS) })
  const picture = await response.blob()
  if (!response.ok || !picture.type.startsWith('image/')) throw new Error(`request:fail ${url} 不是图片`)
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(picture)
  })
}

export function createHttp(): HttpService {
  return {
    async request(request): Promise<HttpReply> {
      const timeoutController = new AbortController()
      const startTimer = () =>
        setTimeout(() => timeoutController.abort(), request.timeout ?? DEFAULT_TIMEOUT_MS)
      let timer = startTimer()
      // Restarts the timeout whenever data arrives, so that slow connections can finish. The host ends requests that
      // never finish.
      const onProgress = () => {
        clearTimeout(timer)
        timer = startTimer()
      }
      const ErrorClass = navigator.onLine ? Error : NotSentError
      const { response, text } = await sendRequest(request, timeoutController.signal, onProgress)
        .catch((error) => {
          throw new ErrorClass(`request:fail ${timeoutController.signal.aborted ? 'timeout' : error}`, {
            cause: error,
          })
        })
        .finally(() => clearTimeout(timer))
      const relayErrorReason = response.headers.get('x-relay-error')
      if (relayErrorReason) throw createRelayError(relayErrorReason, request.url, text)
      return { status: response.status, data: parseExactJson(text) }
    },
    picture: fetchPicture,
  }
}
