import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, get, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import {
  type AddressInfo,
  connect,
  createServer as createRawServer,
  type Server as RawServer,
} from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { compressFiles } from '../scripts/compress'
import { type Host, startHost } from './host'

let platform: Server
let forbiddenServer: Server
let host: Host
/** Gives up after 300 ms. `host` waits long enough for a busy machine. */
let impatientHost: Host
let platformUrl: string
let forbiddenUrl: string
const folder = mkdtempSync(join(tmpdir(), 'host-'))
let forbiddenRequestCount = 0
const platformRequestPaths: string[] = []
/** More than a connection buffers for a device that doesn't read. */
const PHOTOGRAPHS_BYTES = 20_000_000
/** Lets the platform send the second half of its replies to /halves. */
let sendSecondHalves = () => {}
const whenSecondHalvesRequested = new Promise<void>((resolve) => {
  sendSecondHalves = resolve
})

async function listen(server: RawServer): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, resolve))
  return `http://localhost:${(server.address() as AddressInfo).port}`
}

beforeAll(async () => {
  forbiddenServer = createServer((_request, response) => {
    forbiddenRequestCount++
    response.end('secret')
  })
  forbiddenUrl = await listen(forbiddenServer)
  platform = createServer(async (request, response) => {
    const path = request.url ?? ''
    platformRequestPaths.push(path)
    if (path === '/silent') return
    if (path === '/broken') return request.socket.destroy()
    if (path === '/other-protocol') {
      return request.socket.write('HTTP/1.1 101 Switching\r\nconnection: upgrade\r\nupgrade: other\r\n\r\n')
    }
    if (path === '/no-protocol') return request.socket.write('HTTP/1.1 101 Switching\r\n\r\n')
    if (path === '/endless') {
      const writeChunk = () => response.write('x'.repeat(100))
      const chunkTimer = setInterval(writeChunk, 1)
      return response.on('close', () => clearInterval(chunkTimer))
    }
    if (path === '/unfinished') return request.socket.write(`HTTP/1.1 200 OK\r\n\r\n${'x'.repeat(900)}`)
    if (path === '/halves') {
      response.write('x'.repeat(450))
      await whenSecondHalvesRequested
      return response.end('x'.repeat(450))
    }
    if (path === '/large') return response.end(Buffer.alloc(2000))
    if (path === '/photographs') return response.end(Buffer.alloc(PHOTOGRAPHS_BYTES))
    if (path === '/moved') return response.writeHead(302, { location: '/echo' }).end()
    if (path === '/away') return response.writeHead(302, { location: forbiddenUrl }).end()
    if (path === '/renamed') {
      const location = `${platformUrl.replace('localhost', '127.0.0.1')}/echo`
      return response.writeHead(301, { location }).end()
    }
    if (path === '/nowhere') return response.writeHead(302, { location: 'http://localhost:1/' }).end()
    if (path === '/loop') return response.writeHead(302, { location: '/loop' }).end()
    const body = await text(request).catch(() => '')
    if (path === '/length') return response.end(String(body.length))
    const { 'content-type': type, 'user-agent': agent, cookie } = request.headers
    response.writeHead(201, { 'content-type': 'application/json', 'set-cookie': 'a=1' })
    response.end(JSON.stringify({ method: request.method, path, type, agent, cookie, body }))
  })
  platformUrl = await listen(platform)
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'index.html'), '<title>page</title>')
  writeFileSync(join(folder, 'assets/app-1a2b.js'), 'start()')
  await compressFiles(folder)
  const allowedOrigins = [platformUrl, platformUrl.replace('localhost', '127.0.0.1'), 'http://localhost:1']
  const settings = { folder, port: 0, allowedOrigins, sizeLimit: 1000, totalLimit: 1500 }
  host = await startHost(settings)
  impatientHost = await startHost({ ...settings, timeout: 300 })
})

afterAll(async () => {
  platform.closeAllConnections()
  platform.close()
  forbiddenServer.close()
  await host.close()
  await impatientHost.close()
  rmSync(folder, { recursive: true })
})

const applicationHeaders = { 'sec-fetch-site': 'same-origin', 'sec-fetch-dest': 'empty' }

function relay(target: string, init: RequestInit = {}, { url } = host) {
  const headers = { ...applicationHeaders, 'x-relay-to': encodeURI(target), ...init.headers }
  return fetch(`${url}/relay`, { ...init, headers })
}

it('forwards a request to the server, and its reply to the application', async () => {
  const reply = await relay(`${platformUrl}/echo?name=王&page=2`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'user-agent': 'tablet', cookie: 'session=1' },
    body: '{"id":1}',
  })
  expect(reply.status).toBe(201)
  expect(reply.headers.get('set-cookie')).toBeNull()
  expect(await reply.json()).toEqual({
    method: 'POST',
    path: `/echo?name=${encodeURIComponent('王')}&page=2`,
    type: 'application/json',
    agent: 'tablet',
    body: '{"id":1}',
  })
  expect(await (await relay(`${platformUrl}/moved`)).json()).toMatchObject({ path: '/echo' })
})

it('accepts the server address as a query parameter, as versions before 2026122606 send it', async () => {
  const address = `${host.url}/relay?to=${encodeURIComponent(`${platformUrl}/echo?page=2`)}`
  const reply = await fetch(address, { headers: applicationHeaders })
  expect(await reply.json()).toMatchObject({ path: '/echo?page=2' })
})

it.each([
  ['an origin that isn’t allowed', () => relay(`${forbiddenUrl}/`), 403, 'refused'],
  [
    'an address that contains an allowed origin only as its user name',
    () => relay(`${platformUrl}@evil.example/`),
    403,
    'refused',
  ],
  ['a missing address', () => relay(''), 403, 'refused'],
  ['a redirect to an origin that isn’t allowed', () => relay(`${platformUrl}/away`), 502, 'moved'],
  ['a redirect to an unreachable server', () => relay(`${platformUrl}/nowhere`), 502, 'moved'],
  ['endless redirects', () => relay(`${platformUrl}/loop`), 502, 'moved'],
  ['a method that no server needs', () => relay(`${platformUrl}/echo`, { method: 'DELETE' }), 403, 'refused'],
  [
    'a request from another website',
    () => relay(`${platformUrl}/echo`, { headers: { 'sec-fetch-site': 'cross-site' } }),
    403,
    'refused',
  ],
  [
    'a request from another website whose domain name leads to the host',
    () =>
      fetch(`${host.url}/relay?to=${platformUrl}/echo`, { method: 'POST', headers: { origin: host.url } }),
    403,
    'refused',
  ],
  [
    'a request for a script',
    () => relay(`${platformUrl}/echo`, { headers: { 'sec-fetch-dest': 'script' } }),
    403,
    'refused',
  ],
  [
    'a request ID that is too long',
    () => relay(`${platformUrl}/echo`, { headers: { 'x-request-id': 'x'.repeat(101) } }),
    403,
    'refused',
  ],
  [
    'a request over the size limit',
    () => relay(platformUrl, { method: 'POST', body: 'x'.repeat(1001) }),
    413,
    'too-large',
  ],
  ['a reply over the size limit', () => relay(`${platformUrl}/large`), 502, 'reply-too-large'],
  ['an endless reply', () => relay(`${platformUrl}/endless`), 502, 'reply-too-large'],
  ['a switch to another protocol', () => relay(`${platformUrl}/other-protocol`), 502, 'no-reply'],
  ['a switch to an unnamed protocol', () => relay(`${platformUrl}/no-protocol`), 502, 'no-reply'],
  ['a connection that breaks before the reply', () => relay(`${platformUrl}/broken`), 502, 'no-reply'],
  ['a reply that stops halfway', () => relay(`${platformUrl}/unfinished`, {}, impatientHost), 504, 'timeout'],
  ['a server that never replies', () => relay(`${platformUrl}/silent`, {}, impatientHost), 504, 'timeout'],
  ['an unreachable server', () => relay('http://localhost:1/'), 502, 'unreachable'],
])('returns an error with its reason for %s', async (_case, send, status, reason) => {
  const reply = await send()
  expect([reply.status, reply.headers.get('x-relay-error')]).toEqual([status, reason])
  expect(await reply.json()).toEqual({ message: expect.stringMatching(/./) })
  expect(forbiddenRequestCount).toBe(0)
})

/** A self-signed certificate, which the host doesn't trust. */
const certificate = {
  key: `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgO84P+ovlwg2BQwY5
WkYsook443FL8ps5/zsFFg1DWXahRANCAATfD+BzxNwHwQJIRj59hQ4eqcsJkffL
c2d/shSfqxoyFKp7bQzt0n7fEm1hllo0DmAXLnAqTfwQ/IpVFMxT4rv9
-----END PRIVATE KEY-----`,
  cert: `-----BEGIN CERTIFICATE-----
MIIBljCCATugAwIBAgIUCaG2zZUjxzKWnOyRWU9tcbsC6zEwCgYIKoZIzj0EAwIw
FDESMBAGA1UEAwwJbG9jYWxob3N0MCAXDTI2MTIyOTE3NDI0MFoYDzIxMjYxMjA1
MTc0MjQwWjAUMRIwEAYDVQQDDAlsb2NhbGhvc3QwWTATBgcqhkjOPQIBBggqhkjO
PQMBBwNCAATfD+BzxNwHwQJIRj59hQ4eqcsJkffLc2d/shSfqxoyFKp7bQzt0n7f
Em1hllo0DmAXLnAqTfwQ/IpVFMxT4rv9o2kwZzAdBgNVHQ4EFgQU6s7TBhtyvZLi
cW3TOeq6YDNLpogwHwYDVR0jBBgwFoAU6s7TBhtyvZLicW3TOeq6YDNLpogwDwYD
VR0TAQH/BAUwAwEB/zAUBgNVHREEDTALgglsb2NhbGhvc3QwCgYIKoZIzj0EAwID
SQAwRgIhAIHrpxSZuqrXIRKO326yPiTNQRu3ecVTSg+RPOX3wasWAiEAjGc88eRW
laPcFovuXrDXS1dO/wXBGkQ6VttHmam/64s=
-----END CERTIFICATE-----`,
}

it('logs only the origin of an unreachable server, without the path and query', async () => {
  const untrustedServer = createSecureServer(certificate)
  const silentServer = createRawServer()
  const [untrustedUrl, silentUrl] = (await Promise.all([listen(untrustedServer), listen(silentServer)])).map(
    (url) => url.replace('http', 'https'),
  )
  const report = vi.fn()
  const allowedOrigins = [platformUrl, untrustedUrl!, silentUrl!]
  const reportingHost = await startHost({ folder, port: 0, allowedOrigins, report })
  const sendOrder = (url: string, init?: RequestInit) =>
    relay(`${url}/order?certNumId=439921`, { method: 'POST', body: '{}', ...init }, reportingHost)

  const reply = await sendOrder(untrustedUrl!)
  const message = '与平台的安全连接没有建立，请联系管理员'
  expect([reply.headers.get('x-relay-error'), await reply.json()]).toEqual(['not-taken', { message }])
  expect(report.mock.calls).toEqual([[`${untrustedUrl} ${message} DEPTH_ZERO_SELF_SIGNED_CERT`]])

  // A repeated request and a device that disconnects aren't reported.
  const headers = { 'x-relay-id': 'repeated' }
  await sendOrder(platformUrl, { headers })
  await sendOrder(platformUrl, { headers })
  await expect(
    relay(`${platformUrl}/silent`, { signal: AbortSignal.timeout(100) }, reportingHost),
  ).rejects.toThrow()
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const whenConnected = once(silentServer, 'connection')
  const pendingOrder = sendOrder(silentUrl!).catch(() => {})
  await whenConnected
  expect(report).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  expect(report).toHaveBeenLastCalledWith(`${silentUrl} 10 秒内没有建立连接`)

  await reportingHost.close()
  await pendingOrder
  untrustedServer.close()
  silentServer.close()
})

it('doesn’t follow the redirect of an upload, but returns an error with the new address', async () => {
  const upload = await relay(`${platformUrl}/renamed`, { method: 'POST', body: 'x' })
  const { message } = await upload.json()
  expect(upload.headers.get('x-relay-error')).toBe('not-taken')
  expect(message).toMatch(/转到了 http:\/\/127\.0\.0\.1:\d+，请改用这个地址/)
  expect(platformRequestPaths.at(-1)).toBe('/renamed')
})

it.each([
  ['', { 'x-relay-id': 'one' }, { 'x-relay-id': 'one' }],
  [
    ', although a reverse proxy changes its ID',
    { 'x-relay-id': 'two', 'x-request-id': 'a' },
    { 'x-relay-id': 'two', 'x-request-id': 'b' },
  ],
  [', also for versions before 2026122902', { 'x-request-id': 'three' }, { 'x-request-id': 'three' }],
])('forwards a request only once if the browser repeats it%s', async (_case, first, second) => {
  const sendOrder = (headers: Record<string, string>) =>
    relay(`${platformUrl}/order`, { method: 'POST', headers, body: '{}' })
  const requestCountBefore = platformRequestPaths.length
  expect((await sendOrder(first)).status).toBe(201)
  expect((await sendOrder(second)).headers.get('x-relay-error')).toBe('no-reply')
  expect(platformRequestPaths.slice(requestCountBefore)).toEqual(['/order'])
})

it('lets the browser cache only files whose names change with their content', async () => {
  const readCacheControl = async (path: string) => (await fetch(host.url + path)).headers.get('cache-control')
  expect(await readCacheControl('/assets/app-1a2b.js')).toContain('immutable')
  expect(await readCacheControl('/')).toBe('no-cache')
  expect((await fetch(`${host.url}/..%2f..%2fetc/passwd`)).status).toBe(404)
})

it('tells a reverse proxy to cache nothing', async () => {
  const replies = [fetch(host.url), fetch(`${host.url}/app/ver/`), relay(`${platformUrl}/echo`)]
  for (const { headers } of await Promise.all(replies)) expect(headers.get('x-accel-expires')).toBe('0')
})

it('streams concurrent requests that together exceed the memory limit', async () => {
  const upload = async () =>
    (await relay(`${platformUrl}/length`, { method: 'POST', body: 'x'.repeat(900) })).text()
  expect(await Promise.all(Array.from({ length: 20 }, upload))).toEqual(Array(20).fill('900'))
})

it('delays replies while the memory limit is reached', async () => {
  const smallBudgetHost = await startHost({
    folder,
    port: 0,
    allowedOrigins: [platformUrl],
    totalLimit: 1500,
  })
  const halfSentReplies = Array.from({ length: 20 }, async () =>
    (await relay(`${platformUrl}/halves`, {}, smallBudgetHost)).text(),
  )
  const sendLaterRequest = async () => {
    await relay(`${platformUrl}/echo`, { method: 'POST', body: 'x'.repeat(700) }, smallBudgetHost)
    return 'answered'
  }
  await expect.poll(() => Promise.race([sendLaterRequest(), setTimeout(100, 'waits')])).toBe('waits')
  sendSecondHalves()
  expect(await Promise.all(halfSentReplies)).toEqual(Array(20).fill('x'.repeat(900)))
  await smallBudgetHost.close()
})

it('disconnects a device that stops reading its reply, so that other devices get theirs', async () => {
  const hostWithBudget = await startHost({
    folder,
    port: 0,
    allowedOrigins: [platformUrl],
    totalLimit: PHOTOGRAPHS_BYTES * 1.5,
    // The stalled device blocks memory for half of this time. The rest is for a busy machine.
    timeout: 16_000,
  })
  const requestCountBefore = platformRequestPaths.length
  const stalledDevice = connect(hostWithBudget.port, 'localhost').pause()
  const headers = Object.entries(applicationHeaders).map(([name, value]) => `${name}: ${value}\r\n`)
  stalledDevice.write(
    `GET /relay?to=${platformUrl}/photographs HTTP/1.1\r\nhost: x\r\n${headers.join('')}\r\n`,
  )
  await expect.poll(() => platformRequestPaths.length).toBeGreaterThan(requestCountBefore)
  await setTimeout(500)
  const reply = await relay(`${platformUrl}/photographs`, {}, hostWithBudget)
  expect((await reply.arrayBuffer()).byteLength).toBe(PHOTOGRAPHS_BYTES)
  stalledDevice.destroy()
  await hostWithBudget.close()
})

/** Sends requests that `fetch` refuses to send. */
async function sendRaw(lines: string[], body = '', { port } = host): Promise<string> {
  const socket = connect(port, 'localhost')
  socket.write(`${lines.join('\r\n')}\r\nhost: x\r\nconnection: close\r\n\r\n${body}`)
  return text(socket)
}

it('disconnects a device that stops sending in the middle of a request', async () => {
  const headers = ['sec-fetch-site: same-origin', 'sec-fetch-dest: empty', 'content-length: 900']
  const requestHead = [`POST /relay?to=${platformUrl}/echo HTTP/1.1`, ...headers]
  expect(await sendRaw(requestHead, 'x'.repeat(500), impatientHost)).toBe('')
})

it.each(['//', '/\\', 'http://[', '*', '/relay?to=%', '/%'])(
  'keeps running after a request for %s',
  async (path) => {
    expect(await sendRaw([`GET ${path} HTTP/1.1`])).toMatch(/^HTTP\/1.1 4/)
    expect((await fetch(host.url)).status).toBe(200)
  },
)

it('forwards no body with a GET, because the server would read it as another request', async () => {
  const hiddenRequest = 'GET /hidden HTTP/1.1\r\nhost: x\r\n\r\n'
  const reply = await sendRaw(
    [
      `GET /relay?to=${platformUrl}/echo HTTP/1.1`,
      'sec-fetch-site: same-origin',
      'sec-fetch-dest: empty',
      `content-length: ${hiddenRequest.length}`,
    ],
    hiddenRequest,
  )
  expect(reply).toContain('"path":"/echo"')
  expect(platformRequestPaths).not.toContain('/hidden')
})

it('allows pages to load only files of the host, and forwarded replies to load nothing', async () => {
  const pageHeaders = (await fetch(host.url)).headers
  expect(pageHeaders.get('content-security-policy')).toContain(
    "default-src 'self'; script-src 'self' 'wasm-unsafe-eval';",
  )
  expect(pageHeaders.get('content-security-policy')).toContain("frame-ancestors 'none'")
  expect(pageHeaders.get('x-content-type-options')).toBe('nosniff')
  expect(pageHeaders.get('referrer-policy')).toBe('no-referrer')
  const relayedHeaders = (await relay(`${platformUrl}/echo`)).headers
  expect(relayedHeaders.get('content-security-policy')).toBe("default-src 'none'; sandbox")
  expect(relayedHeaders.get('x-content-type-options')).toBe('nosniff')
})

it.each([
  ['gzip, deflate, br, zstd', 'br'],
  ['gzip;q=1.0, deflate', 'gzip'],
  ['identity', undefined],
])('serves a page to a browser that accepts "%s" with content encoding %s', async (accepted, expected) => {
  const encoding = await new Promise((resolve) => {
    get(host.url, { headers: { 'accept-encoding': accepted } }, (reply) => {
      reply.resume()
      resolve(reply.headers['content-encoding'])
    })
  })
  expect(encoding).toBe(expected)
  expect(await (await fetch(host.url)).text()).toBe('<title>page</title>')
})

it.each([
  ['gzip, deflate', 'gzip', '病'.repeat(2_000)],
  ['identity', null, '病'.repeat(2_000)],
  ['gzip, deflate', null, '病'],
])(
  'sends a reply to a device that accepts "%s" with content encoding %s',
  async (accepted, expectedEncoding, body) => {
    const defaultHost = await startHost({ folder, port: 0, allowedOrigins: [platformUrl] })
    const reply = await relay(
      `${platformUrl}/echo`,
      { method: 'POST', headers: { 'accept-encoding': accepted }, body },
      defaultHost,
    )
    expect(reply.headers.get('content-encoding')).toBe(expectedEncoding)
    expect(await reply.json()).toMatchObject({ body })
    await defaultHost.close()
  },
)
