/**
 * Requests to the servers. Their addresses are typed by people and often plain http on a local network, which a
 * secure page may not call. Such requests go to our own host, which passes them on to the origins it allows.
 */
import { parseExactJson } from '../exact-json'
import { type HttpReply, type HttpRequest, type HttpService, NotSentError } from '../index'

const USUAL_TIMEOUT_MS = 120_000
const PICTURE_TIMEOUT_MS = 15_000

function ask(url: string, request: RequestInit): Promise<Response> {
  const { origin, href } = new URL(url, url.startsWith('/') ? location.origin : undefined)
  if (origin === location.origin) return fetch(href, request)
  // In a header: web servers write addresses into their logs, and ID numbers stand in these.
  const headers = { ...request.headers, 'x-relay-to': href }
  // Browsers let one request wait for another to the same address, to answer both from their cache.
  return fetch('/relay', { ...request, headers, cache: 'no-store' })
}

/** By the host's reason. */
const NOT_SENT = ['refused', 'too-large', 'unreachable', 'not-taken']
const NO_CONNECTION = ['unreachable', 'no-reply', 'timeout']

function relayFailure(reason: string, url: string, text: string): Error {
  const Failure = NOT_SENT.includes(reason) ? NotSentError : Error
  const { origin } = new URL(url)
  if (NO_CONNECTION.includes(reason)) return new Failure(`request:fail ${reason} ${origin} ${text}`)
  if (reason === 'refused') {
    return new Failure(`不能访问 ${origin}：这个服务器地址不在允许的范围内，请联系管理员添加。`)
  }
  return new Failure(JSON.parse(text).message)
}

/** Says before each piece that something has arrived. Not every browser can iterate a reply. */
async function readText({ body }: Response, arrived: () => void): Promise<string> {
  const reader = body?.getReader()
  const decoder = new TextDecoder()
  let text = ''
  let piece: Uint8Array | undefined
  do {
    arrived()
    piece = (await reader?.read())?.value
    text += decoder.decode(piece, { stream: !!piece })
  } while (piece)
  return text
}

/**
 * By this our host passes a request on once, even when the browser sends it twice over a bad connection. A host that was
 * set back to an earlier version knows only the second name.
 */
function once(): Record<string, string> {
  const id = crypto.randomUUID()
  return { 'x-relay-id': id, 'x-request-id': id }
}

async function send(
  { url, method = 'GET', body, headers }: HttpRequest,
  signal: AbortSignal,
  arrived: () => void,
) {
  const response = await ask(url, {
    method,
    headers: {
      ...(body !== undefined && { 'content-type': 'application/json' }),
      ...(method !== 'GET' && once()),
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
  })
  return { response, text: await readText(response, arrived) }
}

async function readPicture(url: string): Promise<string> {
  const response = await ask(url, { signal: AbortSignal.timeout(PICTURE_TIMEOUT_MS) })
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
      const limit = new AbortController()
      const wait = () => setTimeout(() => limit.abort(), request.timeout ?? USUAL_TIMEOUT_MS)
      let timer = wait()
      // A slow line isn't a silent one. Our host ends what never does.
      const arrived = () => {
        clearTimeout(timer)
        timer = wait()
      }
      const Failure = navigator.onLine ? Error : NotSentError
      const { response, text } = await send(request, limit.signal, arrived)
        .catch((error) => {
          throw new Failure(`request:fail ${limit.signal.aborted ? 'timeout' : error}`, { cause: error })
        })
        .finally(() => clearTimeout(timer))
      const failure = response.headers.get('x-relay-error')
      if (failure) throw relayFailure(failure, request.url, text)
      return { status: response.status, data: parseExactJson(text) }
    },
    picture: readPicture,
  }
}
