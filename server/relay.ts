/**
 * Passes the application's requests on to the platforms: a secure page may not call a platform that speaks
 * plain http, or that doesn't expect calls from other origins.
 */
import { once } from 'node:events'
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'

export interface RelaySettings {
  /** Requests go to these origins only. */
  allowedOrigins: readonly string[]
  /** Milliseconds. A little over the longest that the application itself waits, so that it gives up first. */
  timeout?: number
  /** Bytes of a request's or a reply's body. */
  sizeLimit?: number
}

const statuses = { refused: 403, 'too-large': 413, unreachable: 502, timeout: 504 }

class RelayError extends Error {
  constructor(
    readonly reason: keyof typeof statuses,
    message: string,
  ) {
    super(message)
  }
}

const passedToPlatform = ['accept', 'accept-encoding', 'content-type']
const passedToApplication = ['content-type', 'content-encoding']

export async function relay(
  request: IncomingMessage,
  response: ServerResponse,
  { allowedOrigins, timeout = 125_000, sizeLimit = 64 * 1024 * 1024 }: RelaySettings,
): Promise<void> {
  // What a platform sends is data for the application, never a page of this origin.
  response.setHeader('content-security-policy', "default-src 'none'; sandbox")
  response.setHeader('cache-control', 'no-store')

  const finished = new AbortController()
  response.on('close', () => finished.abort())
  const timeLimit = AbortSignal.timeout(timeout)
  try {
    if (!isFromApplication(request.headers)) throw new RelayError('refused', '只转发本应用的请求')
    if (request.method !== 'GET' && request.method !== 'POST') {
      throw new RelayError('refused', `不转发 ${request.method} 请求`)
    }
    const target = new URL(request.url ?? '/', 'http://host').searchParams.get('to') ?? ''
    const body = await readBody(request, sizeLimit)
    const reply = await callPlatform({
      url: allowedUrl(target, allowedOrigins),
      method: request.method,
      headers: pick(request.headers, passedToPlatform),
      body,
      allowedOrigins,
      signal: AbortSignal.any([finished.signal, timeLimit]),
    })
    const data = await readBody(reply, sizeLimit)
    response.writeHead(reply.statusCode ?? 502, pick(reply.headers, passedToApplication)).end(data)
  } catch (error) {
    const failure =
      error instanceof RelayError
        ? error
        : timeLimit.aborted
          ? new RelayError('timeout', '平台没有及时答复')
          : new RelayError('unreachable', '连接不上平台')
    response.writeHead(statuses[failure.reason], {
      'content-type': 'application/json',
      'x-relay-error': failure.reason,
    })
    response.end(JSON.stringify({ message: failure.message }))
  } finally {
    finished.abort()
  }
}

/** Another site's page, or a link that someone was sent, must not reach the platforms through a doctor's browser. */
function isFromApplication(headers: IncomingHttpHeaders): boolean {
  const site = headers['sec-fetch-site']
  if (site) return site === 'same-origin'
  return headers.origin?.replace(/^https?:\/\//, '') === headers.host
}

interface PlatformCall {
  url: URL
  method: string
  headers: Record<string, string>
  body: Buffer
  allowedOrigins: readonly string[]
  signal: AbortSignal
}

async function callPlatform(call: PlatformCall, redirects = 0): Promise<IncomingMessage> {
  const { url, method, headers, body, allowedOrigins, signal } = call
  const request = (url.protocol === 'https:' ? https : http).request(url, { method, headers, signal })
  // A connection that breaks after the reply has begun is noticed where the reply is read.
  request.on('error', () => {})
  request.end(body)
  const [reply] = (await once(request, 'response')) as [IncomingMessage]

  const status = reply.statusCode ?? 0
  const location = reply.headers.location
  if (![301, 302, 303, 307, 308].includes(status) || !location) return reply
  reply.resume()
  if (redirects === 5) throw new RelayError('refused', '平台的转向次数太多')
  const next = status < 307 ? { ...call, method: 'GET', body: Buffer.alloc(0) } : call
  return callPlatform(
    { ...next, url: allowedUrl(new URL(location, url).href, allowedOrigins) },
    redirects + 1,
  )
}

function allowedUrl(address: string, allowedOrigins: readonly string[]): URL {
  let url: URL
  try {
    url = new URL(address)
  } catch {
    throw new RelayError('refused', '平台地址不正确')
  }
  if (!allowedOrigins.includes(url.origin)) throw new RelayError('refused', `主机不允许访问 ${url.origin}`)
  return url
}

/** Reads on past the limit without keeping anything: a sender that is cut off wouldn't hear the reason. */
async function readBody(message: IncomingMessage, limit: number): Promise<Buffer> {
  const tooLarge = new RelayError('too-large', '数据太大，主机不转发')
  if (Number(message.headers['content-length']) > limit) throw tooLarge
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of message) {
    size += chunk.length
    if (size <= limit) chunks.push(chunk)
  }
  if (size > limit) throw tooLarge
  return Buffer.concat(chunks)
}

function pick(headers: IncomingHttpHeaders, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : [])))
}
