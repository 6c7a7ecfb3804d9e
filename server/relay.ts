/**
 * Passes the application's requests on to the servers: a secure page may not call a server that speaks
 * plain http, or that doesn't expect calls from other origins.
 */
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import https from 'node:https'
import { addAbortSignal } from 'node:stream'
import type { TLSSocket } from 'node:tls'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { createMemoryBudget } from './room'

export interface RelaySettings {
  /** Requests go to these origins only. */
  allowedOrigins: readonly string[]
  /** Milliseconds. A little over the longest that the application itself waits, so that it gives up first. */
  timeout?: number
  /** Bytes of a request's or a reply's body. */
  sizeLimit?: number
  /** Bytes of all replies that are held at a time, the oldest aside. Requests flow through. */
  totalLimit?: number
  /**
   * Hears of each request that couldn't be passed on: the server's origin, and why. Never more of the address, where ID
   * numbers stand.
   */
  report?: (text: string) => void
}

/** The application tells by the reason whether the server can have seen the request. */
const statuses = {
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
    readonly reason: keyof typeof statuses,
    /** For the doctor. */
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause })
  }
}

const MB = 1024 * 1024
const passedToServer = [
  'accept',
  'accept-encoding',
  'content-type',
  // Some firewalls let nobody pass without one.
  'user-agent',
  // Of the platform that sells food and medicine, in its own spelling.
  'authori-zation',
  'platform-type',
  'form-type',
]
const passedToApplication = ['content-type', 'content-encoding']

/** Where to. Not in the address, which web servers write into their logs: ID numbers stand in it. */
const TARGET = 'x-relay-to'

/** Browsers send a request by themselves a second time, at once, when a connection breaks that they had used before. */
const REQUEST_ID = 'x-relay-id'
/**
 * Devices that haven't changed over to this version yet send it under this name alone, where many web servers in front of
 * the host put another number each time.
 */
const FORMER_REQUEST_ID = 'x-request-id'
const LONGEST_ID = 100
const REMEMBERED_MS = 10 * 60_000
const REPEATED = new RelayError('no-reply', '与平台的连接中断')
const FROM_ELSEWHERE = new RelayError('refused', '只转发本应用的请求')
/** They say nothing of a server. */
const UNREPORTED: readonly RelayError[] = [REPEATED, FROM_ELSEWHERE]

/** A firewall may drop packets without a word, and the application gives up before the connection does. */
const LONGEST_CONNECTING_MS = 10_000

export type Relay = (request: IncomingMessage, response: ServerResponse) => Promise<void>

export function createRelay({
  allowedOrigins,
  timeout = 125_000,
  sizeLimit = 64 * MB,
  totalLimit = 256 * MB,
  report = () => {},
}: RelaySettings): Relay {
  const room = createMemoryBudget(totalLimit)
  const seen = new Set<string>()

  /** What is ordered or uploaded must not arrive twice: the server may have done it the first time. */
  function takeOnce(id: unknown): void {
    if (typeof id !== 'string') return
    if (id.length > LONGEST_ID) throw new RelayError('refused', '请求编号过长')
    if (seen.has(id)) throw REPEATED
    seen.add(id)
    setTimeout(() => seen.delete(id), REMEMBERED_MS).unref()
  }

  return async (request, response) => {
    // What a server sends is data for the application, never a page of this origin.
    response.setHeader('content-security-policy', "default-src 'none'; sandbox")
    response.setHeader('cache-control', 'no-store')

    const finished = new AbortController()
    response.on('close', () => {
      finished.abort()
      room.giveBack(response)
    })
    const timeLimit = AbortSignal.timeout(timeout)
    const signal = AbortSignal.any([finished.signal, timeLimit])
    let url: URL | undefined
    let isReported = false
    const reportOnce = (why: string, cause?: unknown) => {
      const { code } = (cause ?? {}) as NodeJS.ErrnoException
      if (!isReported) report([url?.origin, why, code].filter(Boolean).join(' '))
      isReported = true
    }
    try {
      const { method = '' } = request
      if (!isFromApplication(request.headers)) throw FROM_ELSEWHERE
      if (!['GET', 'POST', 'PUT'].includes(method)) throw new RelayError('refused', `不转发 ${method} 请求`)
      url = allowedUrl(targetOf(request), allowedOrigins)
      if (Number(request.headers['content-length']) > sizeLimit) throw tooLarge(sizeLimit)
      takeOnce(request.headers[REQUEST_ID] ?? request.headers[FORMER_REQUEST_ID])
      const reply = await callServer({
        url,
        method,
        headers: pick(request.headers, passedToServer),
        // A device that went out of reach must not keep the server waiting for the rest.
        source: method !== 'GET' ? addAbortSignal(timeLimit, request) : undefined,
        sizeLimit,
        allowedOrigins,
        signal,
        reportSlow: () => reportOnce(`${LONGEST_CONNECTING_MS / 1000} 秒内没有建立连接`),
      })
      const data = await readReply(reply, sizeLimit, (bytes) => room.take(response, bytes, signal))
      // Without a length, a reply that is cut off looks whole.
      timeLimit.throwIfAborted()
      const headers = pick(reply.headers, passedToApplication)
      const packed = isWorthPacking(request.headers, headers, data) && (await pack(data))
      if (packed) headers['content-encoding'] = 'gzip'
      // While a device that went out of reach holds its reply, the others wait for room. They must still get theirs in time.
      // Node takes what the connection itself has buffered for progress and waits twice as long.
      response.setTimeout(timeout / 4, () => response.destroy())
      response.writeHead(reply.statusCode ?? 502, headers).end(packed || data)
    } catch (error) {
      const failure =
        error instanceof RelayError
          ? error
          : timeLimit.aborted
            ? new RelayError('timeout', '平台没有及时答复')
            : new RelayError('no-reply', '与平台的连接中断', error)
      const isDeviceGone = finished.signal.aborted || request.errored
      if (!isDeviceGone && !UNREPORTED.includes(failure)) reportOnce(failure.message, failure.cause)
      response.writeHead(statuses[failure.reason], {
        'content-type': 'application/json',
        'x-relay-error': failure.reason,
      })
      response.end(JSON.stringify({ message: failure.message }))
    } finally {
      finished.abort()
      // Who is still sending hears the answer only afterwards.
      request.resume()
    }
  }
}

/**
 * Another site's page, or a link that someone was sent, must not reach the servers through a doctor's browser. Nor must
 * what a server sends run as a script or show as a page.
 */
const isFromApplication = (headers: IncomingHttpHeaders): boolean =>
  headers['sec-fetch-site'] === 'same-origin' && headers['sec-fetch-dest'] === 'empty'

function targetOf({ headers, url = '/' }: IncomingMessage): string {
  // Devices that haven't changed over to this version yet name it in the address.
  return String(headers[TARGET] ?? new URL(url, 'http://host').searchParams.get('to') ?? '')
}

interface ServerCall {
  url: URL
  method: string
  headers: Record<string, string>
  /** Of the body, which a GET doesn't have. */
  source?: IncomingMessage
  sizeLimit: number
  allowedOrigins: readonly string[]
  signal: AbortSignal
  /** There is no connection yet. */
  reportSlow(): void
}

/** Each call has a connection of its own: no caller can get the answer to another one's request. */
function send({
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
    let wasReached = false
    let isTrusted = !isSecure
    // Not every server takes a body whose length it doesn't know.
    const length = source && pick(source.headers, ['content-length'])
    const call = request(url, { method, headers: { ...headers, ...length }, signal, agent: false })
    const connecting = setTimeout(reportSlow, LONGEST_CONNECTING_MS)
    call.on('socket', (socket) => {
      socket.on('connect', () => {
        wasReached = true
      })
      socket.on(isSecure ? 'secureConnect' : 'connect', () => {
        isTrusted = true
        clearTimeout(connecting)
      })
    })
    call.on('response', (reply) => {
      if (Number(reply.statusCode) >= 200) resolve(reply)
      else call.destroy()
    })
    call.on('error', (error) => {
      // The request is sent only after the certificate has been accepted.
      if (!isTrusted && (call.socket as TLSSocket | null)?.authorizationError) {
        return reject(new RelayError('not-taken', '与平台的安全连接没有建立，请联系管理员', error))
      }
      const isKnown = wasReached || signal.aborted || error instanceof RelayError
      reject(isKnown ? error : new RelayError('unreachable', '连接不上平台', error))
    })
    call.on('close', () => {
      clearTimeout(connecting)
      // A server that wants to change to another protocol never answers the request.
      reject(new RelayError('no-reply', '平台没有答复'))
    })
    if (!source) return call.end()
    let size = 0
    source.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size > sizeLimit) call.destroy(tooLarge(sizeLimit))
    })
    // A body that isn't whole is nothing to the server.
    source.on('error', (error) => call.destroy(error))
    source.pipe(call)
  })
}

/** By these a server says that nothing has been done yet. Others may lead to what has come of an upload. */
const NOT_TAKEN = [301, 307, 308]

async function callServer(first: ServerCall): Promise<IncomingMessage> {
  let call = first
  let reason: 'moved' | 'not-taken' = 'moved'
  const moved = (message: string, cause?: unknown) => new RelayError(reason, `平台${message}`, cause)
  for (let redirects = 0; redirects <= 5; redirects++) {
    const { url, source, signal } = call
    const reply = await send(call).catch((error) => {
      // The first server did answer.
      throw redirects && !signal.aborted
        ? moved(`转到了 ${url.origin}，那里没有答复`, error.cause ?? error)
        : error
    })
    const { location } = reply.headers
    if (![301, 302, 303, 307, 308].includes(reply.statusCode ?? 0) || !location) return reply
    reply.destroy()
    if (source && NOT_TAKEN.includes(reply.statusCode ?? 0)) reason = 'not-taken'
    const target = new URL(location, url)
    const { origin } = target
    if (!call.allowedOrigins.includes(origin)) {
      throw moved(`转到了 ${origin}，这个地址不在允许的范围内，请联系管理员添加`)
    }
    // What has flowed through can't be sent again, and without it the answer would be to another question.
    if (source) {
      throw moved(origin === url.origin ? '没有受理请求，请联系管理员' : `转到了 ${origin}，请改用这个地址`)
    }
    call = { ...call, url: target }
  }
  throw moved('的转向次数太多，请联系管理员')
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

const inMegabytes = (bytes: number) => `${Math.ceil(bytes / MB)} MB`

const tooLarge = (limit: number) =>
  new RelayError('too-large', `要上传的数据超过 ${inMegabytes(limit)}，请减少每次上传的条数`)

/** `hold` may have to wait before it takes so many bytes more. */
async function readReply(
  reply: IncomingMessage,
  limit: number,
  hold: (bytes: number) => Promise<void>,
): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of reply) {
    size += chunk.length
    if (size > limit)
      throw new RelayError('reply-too-large', `平台返回的数据超过 ${inMegabytes(limit)}，请联系管理员`)
    await hold(chunk.length)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

const ONE_PACKET = 1_400
const pack = (data: Buffer): Promise<Buffer> => promisify(gzip)(data, { level: 1 })

/** Records shrink to a tenth, and over a village's connection their way to the device takes longest. */
const isWorthPacking = (asked: IncomingHttpHeaders, given: Record<string, string>, data: Buffer): boolean =>
  data.length > ONE_PACKET &&
  !given['content-encoding'] &&
  /json|text/.test(given['content-type'] ?? '') &&
  /\bgzip\b/.test(String(asked['accept-encoding']))

function pick(headers: IncomingHttpHeaders, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (headers[name] ? [[name, String(headers[name])]] : [])))
}
