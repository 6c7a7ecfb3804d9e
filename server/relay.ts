/**
 * Forwards the application's requests to the servers. A page loaded over https may not call a server that speaks plain
 * http, or one that doesn't allow other origins.
 */
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import { addAbortSignal } from 'node:stream'
import type { TLSSocket } from 'node:tls'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { createMemoryBudget } from './memory-budget'

export interface RelaySettings {
  /** Requests are forwarded only to these origins. */
  allowedOrigins: readonly string[]
  /** Milliseconds. Slightly longer than the application's own timeout, so that the application gives up first. */
  timeout?: number
  /** Maximum size of a request or reply body, in bytes. */
  sizeLimit?: number
  /**
   * Maximum total size of the replies in memory, in bytes. The oldest reply may exceed it. Requests are streamed and don't
   * count.
   */
  totalLimit?: number
  /**
   * Reports a request that couldn't be forwarded, with the server's origin and the cause. The rest of the address may
   * contain ID numbers.
   */
  report?: (text: string) => void
}

/**
 * HTTP status by reason. The application receives both, and the reason tells it whether the server may have processed
 * the request.
 */
const statusByReason = {
  refused: 403,
  'too-large': 413,
  unreachable: 502,
  'no-reply': 502,
  moved: 502,
  'not-taken': 502,
  'reply-too-large': 502,
  timeout: 504,
}

class RelayError extends Error {
  constructor(
    readonly reason: keyof typeof statusByReason,
    /** Shown to the doctor. */
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause })
  }
}

const MB = 1024 * 1024
const FORWARDED_REQUEST_HEADERS = [
  'accept',
  'accept-encoding',
  'content-type',
  // Some firewalls block requests without a user agent.
  'user-agent',
  // Headers of the dietary platform, in its own spelling.
  'authori-zation',
  'platform-type',
  'form-type',
]
const FORWARDED_REPLY_HEADERS = ['content-type', 'content-encoding']

/**
 * The server's address. It is sent as a header because web servers log request addresses, and this one may contain ID
 * numbers.
 */
const TARGET_HEADER = 'x-relay-to'

/** Identifies a request that the browser repeats by itself when a reused connection breaks. */
const REQUEST_ID_HEADER = 'x-relay-id'
/**
 * Versions before 2026122902 send only this header. Many reverse proxies overwrite it with another ID for each attempt.
 */
const FORMER_REQUEST_ID_HEADER = 'x-request-id'
const MAX_REQUEST_ID_LENGTH = 100
const REQUEST_ID_LIFETIME_MS = 10 * 60_000
const REPEATED_REQUEST_ERROR = new RelayError('no-reply', '与平台的连接中断')
const NOT_FROM_APPLICATION_ERROR = new RelayError('refused', '只转发本应用的请求')
/** The host doesn't report these errors, because no server caused them. */
const UNREPORTED_ERRORS: readonly RelayError[] = [REPEATED_REQUEST_ERROR, NOT_FROM_APPLICATION_ERROR]

/** After this time the host reports the server, because the application may give up before the connection fails. */
const SLOW_CONNECTION_MS = 10_000

export type Relay = (request: IncomingMessage, response: ServerResponse) => Promise<void>

export function createRelay({
  allowedOrigins,
  timeout = 125_000,
  sizeLimit = 64 * MB,
  totalLimit = 256 * MB,
  report = () => {},
}: RelaySettings): Relay {
  const memoryBudget = createMemoryBudget(totalLimit)
  const receivedRequestIds = new Set<string>()

  /** Rejects a repeated order or upload, because the server may have processed it the first time. */
  function rejectRepeatedRequest(requestId: unknown): void {
    if (typeof requestId !== 'string') return
    if (requestId.length > MAX_REQUEST_ID_LENGTH) throw new RelayError('refused', '请求编号过长')
    if (receivedRequestIds.has(requestId)) throw REPEATED_REQUEST_ERROR
    receivedRequestIds.add(requestId)
    setTimeout(() => receivedRequestIds.delete(requestId), REQUEST_ID_LIFETIME_MS).unref()
  }

  return async (request, response) => {
    // Keeps browsers from running scripts in a reply as if they belonged to the application.
    response.setHeader('content-security-policy', "default-src 'none'; sandbox")
    response.setHeader('cache-control', 'no-store')

    const abortController = new AbortController()
    response.on('close', () => {
      abortController.abort()
      memoryBudget.giveBack(response)
    })
    const timeoutSignal = AbortSignal.timeout(timeout)
    const signal = AbortSignal.any([abortController.signal, timeoutSignal])
    let targetUrl: URL | undefined
    let isReported = false
    const reportOnce = (message: string, cause?: unknown) => {
      const { code } = (cause ?? {}) as NodeJS.ErrnoException
      if (!isReported) report([targetUrl?.origin, message, code].filter(Boolean).join(' '))
      isReported = true
    }
    try {
      const { method = '' } = request
      if (!isFromApplication(request.headers)) throw NOT_FROM_APPLICATION_ERROR
      if (!['GET', 'POST', 'PUT'].includes(method)) throw new RelayError('refused', `不转发 ${method} 请求`)
      targetUrl = parseAllowedUrl(readTargetAddress(request), allowedOrigins)
      if (Number(request.headers['content-length']) > sizeLimit) throw createTooLargeError(sizeLimit)
      rejectRepeatedRequest(request.headers[REQUEST_ID_HEADER] ?? request.headers[FORMER_REQUEST_ID_HEADER])
      const reply = await sendAndFollowRedirects({
        url: targetUrl,
        method,
        headers: pickHeaders(request.headers, FORWARDED_REQUEST_HEADERS),
        // Stops reading from a device that has disconnected, so that the server doesn't wait for the rest.
        source: method !== 'GET' ? addAbortSignal(timeoutSignal, request) : undefined,
        sizeLimit,
        allowedOrigins,
        signal,
        reportSlow: () => reportOnce(`${SLOW_CONNECTION_MS / 1000} 秒内没有建立连接`),
      })
      const replyBody = await readReplyBody(reply, sizeLimit, (bytes) =>
        memoryBudget.take(response, bytes, signal),
      )
      // A reply without a length looks complete even if the timeout has cut it off.
      timeoutSignal.throwIfAborted()
      const replyHeaders = pickHeaders(reply.headers, FORWARDED_REPLY_HEADERS)
      const compressedReplyBody =
        shouldCompress(request.headers, replyHeaders, replyBody) && (await compress(replyBody))
      if (compressedReplyBody) replyHeaders['content-encoding'] = 'gzip'
      // Drops a device that has stopped reading, because its reply blocks memory that others wait for. Node counts
      // buffered data as progress, so this takes up to half of `timeout`.
      response.setTimeout(timeout / 4, () => response.destroy())
      response.writeHead(reply.statusCode ?? 502, replyHeaders).end(compressedReplyBody || replyBody)
    } catch (error) {
      const relayError =
        error instanceof RelayError
          ? error
          : timeoutSignal.aborted
            ? new RelayError('timeout', '平台没有及时答复')
            : new RelayError('no-reply', '与平台的连接中断', error)
      const isDeviceGone = abortController.signal.aborted || request.errored
      if (!isDeviceGone && !UNREPORTED_ERRORS.includes(relayError))
        reportOnce(relayError.message, relayError.cause)
      response.writeHead(statusByReason[relayError.reason], {
        'content-type': 'application/json',
        'x-relay-error': relayError.reason,
      })
      response.end(JSON.stringify({ message: relayError.message }))
    } finally {
      abortController.abort()
      // Reads the rest of the request, because some devices read the reply only after sending everything.
      request.resume()
    }
  }
}

/**
 * Accepts only requests that the application's scripts have sent. Otherwise other websites could reach the servers
 * through a doctor's browser, or a reply could run as a script.
 */
const isFromApplication = (headers: IncomingHttpHeaders): boolean =>
  headers['sec-fetch-site'] === 'same-origin' && headers['sec-fetch-dest'] === 'empty'

function readTargetAddress({ headers, url = '/' }: IncomingMessage): string {
  // Versions before 2026122606 send the address as a query parameter.
  return String(headers[TARGET_HEADER] ?? new URL(url, 'http://host').searchParams.get('to') ?? '')
}

interface ServerCall {
  url: URL
  method: string
  headers: Record<string, string>
  /** The device's request, whose body is streamed to the server. Undefined for a GET. */
  source?: IncomingMessage
  sizeLimit: number
  allowedOrigins: readonly string[]
  signal: AbortSignal
  /** Called if there is still no connection after 10 seconds. */
  reportSlow(): void
}

/** Uses a new connection for each request, so that no device can receive the reply to another device's request. */
function sendRequest({
  url,
  method,
  headers,
  source,
  sizeLimit,
  signal,
  reportSlow,
}: ServerCall): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const isSecure = url.protocol === 'https:'
    const { request } = isSecure ? https : http
    let isConnected = false
    let isHandshakeDone = !isSecure
    // Some servers reject a body of unknown length.
    const lengthHeader = source && pickHeaders(source.headers, ['content-length'])
    const serverRequest = request(url, {
      method,
      headers: { ...headers, ...lengthHeader },
      signal,
      agent: false,
    })
    const slowConnectionTimer = setTimeout(reportSlow, SLOW_CONNECTION_MS)
    serverRequest.on('socket', (socket) => {
      socket.on('connect', () => {
        isConnected = true
      })
      socket.on(isSecure ? 'secureConnect' : 'connect', () => {
        isHandshakeDone = true
        clearTimeout(slowConnectionTimer)
      })
    })
    serverRequest.on('response', (reply) => {
      if (Number(reply.statusCode) >= 200) resolve(reply)
      else serverRequest.destroy()
    })
    serverRequest.on('error', (error) => {
      // Nothing has been sent yet: the request follows only after the certificate has been accepted.
      if (!isHandshakeDone && (serverRequest.socket as TLSSocket | null)?.authorizationError) {
        return reject(new RelayError('not-taken', '与平台的安全连接没有建立，请联系管理员', error))
      }
      const shouldKeepError = isConnected || signal.aborted || error instanceof RelayError
      reject(shouldKeepError ? error : new RelayError('unreachable', '连接不上平台', error))
    })
    serverRequest.on('close', () => {
      clearTimeout(slowConnectionTimer)
      // Reached without a reply if the server switches to another protocol.
      reject(new RelayError('no-reply', '平台没有答复'))
    })
    if (!source) return serverRequest.end()
    let sentBytes = 0
    source.on('data', (chunk: Buffer) => {
      sentBytes += chunk.length
      if (sentBytes > sizeLimit) serverRequest.destroy(createTooLargeError(sizeLimit))
    })
    // Aborts the request to the server if the device's request breaks off.
    source.on('error', (error) => serverRequest.destroy(error))
    source.pipe(serverRequest)
  })
}

/**
 * With these redirects a server says that it hasn't processed the request. 302 and 303 may lead to the result of an
 * upload.
 */
const UNPROCESSED_REDIRECT_CODES = [301, 307, 308]

/** Follows redirects to allowed origins, except for requests with a body. */
async function sendAndFollowRedirects(firstCall: ServerCall): Promise<IncomingMessage> {
  let call = firstCall
  let errorReason: 'moved' | 'not-taken' = 'moved'
  const createRedirectError = (message: string, cause?: unknown) =>
    new RelayError(errorReason, `平台${message}`, cause)
  for (let redirectCount = 0; redirectCount <= 5; redirectCount++) {
    const { url, source, signal } = call
    const reply = await sendRequest(call).catch((error) => {
      // The first server has replied, so the error concerns the redirect.
      throw redirectCount && !signal.aborted
        ? createRedirectError(`转到了 ${url.origin}，那里没有答复`, error.cause ?? error)
        : error
    })
    const { location } = reply.headers
    if (![301, 302, 303, 307, 308].includes(reply.statusCode ?? 0) || !location) return reply
    reply.destroy()
    if (source && UNPROCESSED_REDIRECT_CODES.includes(reply.statusCode ?? 0)) errorReason = 'not-taken'
    const redirectUrl = new URL(location, url)
    const { origin } = redirectUrl
    if (!call.allowedOrigins.includes(origin)) {
      throw createRedirectError(`转到了 ${origin}，这个地址不在允许的范围内，请联系管理员添加`)
    }
    // A streamed body can't be sent again, and without it the request would mean something else.
    if (source) {
      throw createRedirectError(
        origin === url.origin ? '没有受理请求，请联系管理员' : `转到了 ${origin}，请改用这个地址`,
      )
    }
    call = { ...call, url: redirectUrl }
  }
  throw createRedirectError('的转向次数太多，请联系管理员')
}

function parseAllowedUrl(address: string, allowedOrigins: readonly string[]): URL {
  let url: URL
  try {
    url = new URL(address)
  } catch {
    throw new RelayError('refused', '平台地址不正确')
  }
  if (!allowedOrigins.includes(url.origin)) throw new RelayError('refused', `主机不允许访问 ${url.origin}`)
  return url
}

const formatMegabytes = (bytes: number) => `${Math.ceil(bytes / MB)} MB`

const createTooLargeError = (limit: number) =>
  new RelayError('too-large', `要上传的数据超过 ${formatMegabytes(limit)}，请减少每次上传的条数`)

/** `reserveMemory` waits until there is room for that many bytes. */
async function readReplyBody(
  reply: IncomingMessage,
  limit: number,
  reserveMemory: (bytes: number) => Promise<void>,
): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of reply) {
    size += chunk.length
    if (size > limit)
      throw new RelayError('reply-too-large', `平台返回的数据超过 ${formatMegabytes(limit)}，请联系管理员`)
    await reserveMemory(chunk.length)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** A reply up to this size fits into one network packet, so compressing it saves no time. */
const PACKET_BYTES = 1_400
const compress = (data: Buffer): Promise<Buffer> => promisify(gzip)(data, { level: 1 })

/** Compression shrinks records to a tenth, which saves time over a village's slow connection. */
const shouldCompress = (
  requestHeaders: IncomingHttpHeaders,
  replyHeaders: Record<string, string>,
  data: Buffer,
): boolean =>
  data.length > PACKET_BYTES &&
  !replyHeaders['content-encoding'] &&
  /json|text/.test(replyHeaders['content-type'] ?? '') &&
  /\bgzip\b/.test(String(requestHeaders['accept-encoding']))

function pickHeaders(headers: IncomingHttpHeaders, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : [])))
}
