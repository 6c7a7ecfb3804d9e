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
let outsider: Server
let host: Host
/** It waits for nobody. The other one does, however busy the machine is. */
let impatient: Host
let platformUrl: string
let outsiderUrl: string
const folder = mkdtempSync(join(tmpdir(), 'host-'))
let outsiderCalls = 0
const platformCalls: string[] = []
/** More than a connection holds for a device that doesn't read. */
const PHOTOGRAPHS = 20_000_000
let finishHalves = () => {}
const halvesFinished = new Promise<void>((resolve) => {
  finishHalves = resolve
})

async function listen(server: RawServer): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, resolve))
  return `http://localhost:${(server.address() as AddressInfo).port}`
}

beforeAll(async () => {
  outsider = createServer((_request, response) => {
    outsiderCalls++
    response.end('secret')
  })
  outsiderUrl = await listen(outsider)
  platform = createServer(async (request, response) => {
    const path = request.url ?? ''
    platformCalls.push(path)
    if (path === '/silent') return
    if (path === '/broken') return request.socket.destroy()
    if (path === '/other-protocol') {
      return request.socket.write('HTTP/1.1 101 Switching\r\nconnection: upgrade\r\nupgrade: other\r\n\r\n')
    }
    if (path === '/no-protocol') return request.socket.write('HTTP/1.1 101 Switching\r\n\r\n')
    if (path === '/endless') {
      const pour = () => response.write('x'.repeat(100))
      const pouring = setInterval(pour, 1)
      return response.on('close', () => clearInterval(pouring))
    }
    if (path === '/unfinished') return request.socket.write(`HTTP/1.1 200 OK\r\n\r\n${'x'.repeat(900)}`)
    if (path === '/halves') {
      response.write('x'.repeat(450))
      await halvesFinished
      return response.end('x'.repeat(450))
    }
    if (path === '/large') return response.end(Buffer.alloc(2000))
    if (path === '/photographs') return response.end(Buffer.alloc(PHOTOGRAPHS))
    if (path === '/moved') return response.writeHead(302, { location: '/echo' }).end()
    if (path === '/away') return response.writeHead(302, { location: outsiderUrl }).end()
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
  impatient = await startHost({ ...settings, timeout: 300 })
})

afterAll(async () => {
  platform.closeAllConnections()
  platform.close()
  outsider.close()
  await host.close()
  await impatient.close()
  rmSync(folder, { recursive: true })
})

const fromApplication = { 'sec-fetch-site': 'same-origin', 'sec-fetch-dest': 'empty' }

function relay(target: string, init: RequestInit = {}, { url } = host) {
  const headers = { ...fromApplication, 'x-relay-to': encodeURI(target), ...init.headers }
  return fetch(`${url}/relay`, { ...init, headers })
}

it('passes a request on, and back what the server answers', async () => {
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

it('still serves devices of the version that named the server in the address', async () => {
  const address = `${host.url}/relay?to=${encodeURIComponent(`${platformUrl}/echo?page=2`)}`
  const reply = await fetch(address, { headers: fromApplication })
  expect(await reply.json()).toMatchObject({ path: '/echo?page=2' })
})

it.each([
  ['an origin that is not allowed', () => relay(`${outsiderUrl}/`), 403, 'refused'],
  [
    'an allowed origin as another one’s user name',
    () => relay(`${platformUrl}@evil.example/`),
    403,
    'refused',
  ],
  ['no address', () => relay(''), 403, 'refused'],
  ['a redirect to another origin', () => relay(`${platformUrl}/away`), 502, 'moved'],
  ['a redirect to a server that is not there', () => relay(`${platformUrl}/nowhere`), 502, 'moved'],
  ['endless redirects', () => relay(`${platformUrl}/loop`), 502, 'moved'],
  ['another method', () => relay(`${platformUrl}/echo`, { method: 'DELETE' }), 403, 'refused'],
  [
    'another site’s page',
    () => relay(`${platformUrl}/echo`, { headers: { 'sec-fetch-site': 'cross-site' } }),
    403,
    'refused',
  ],
  [
    'another site’s page whose name leads to the host',
    () =>
      fetch(`${host.url}/relay?to=${platformUrl}/echo`, { method: 'POST', headers: { origin: host.url } }),
    403,
    'refused',
  ],
  [
    'a script or a page',
    () => relay(`${platformUrl}/echo`, { headers: { 'sec-fetch-dest': 'script' } }),
    403,
    'refused',
  ],
  [
    'a long request number',
    () => relay(`${platformUrl}/echo`, { headers: { 'x-request-id': 'x'.repeat(101) } }),
    403,
    'refused',
  ],
  ['a large request', () => relay(platformUrl, { method: 'POST', body: 'x'.repeat(1001) }), 413, 'too-large'],
  ['a large reply', () => relay(`${platformUrl}/large`), 502, 'reply-too-large'],
  ['an endless reply', () => relay(`${platformUrl}/endless`), 502, 'reply-too-large'],
  ['another protocol', () => relay(`${platformUrl}/other-protocol`), 502, 'no-reply'],
  ['a change to no protocol', () => relay(`${platformUrl}/no-protocol`), 502, 'no-reply'],
  ['a connection that breaks', () => relay(`${platformUrl}/broken`), 502, 'no-reply'],
  ['a reply that never ends', () => relay(`${platformUrl}/unfinished`, {}, impatient), 504, 'timeout'],
  ['a server that is silent', () => relay(`${platformUrl}/silent`, {}, impatient), 504, 'timeout'],
  ['a server that is not there', () => relay('http://localhost:1/'), 502, 'unreachable'],
])('says why it does not pass on %s', async (_case, send, status, reason) => {
  const reply = await send()
  expect([reply.status, reply.headers.get('x-relay-error')]).toEqual([status, reason])
  expect(await reply.json()).toEqual({ message: expect.stringMatching(/./) })
  expect(outsiderCalls).toBe(0)
})

/** Of nobody whom the host trusts. */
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

it('reports a server that no request gets to, never the rest of its address', async () => {
  const secure = createSecureServer(certificate)
  const silent = createRawServer()
  const [untrusted, dropping] = (await Promise.all([listen(secure), listen(silent)])).map((url) =>
    url.replace('http', 'https'),
  )
  const report = vi.fn()
  const allowedOrigins = [platformUrl, untrusted!, dropping!]
  const reporting = await startHost({ folder, port: 0, allowedOrigins, report })
  const order = (url: string, init?: RequestInit) =>
    relay(`${url}/order?certNumId=439921`, { method: 'POST', body: '{}', ...init }, reporting)

  const refused = await order(untrusted!)
  const words = '与平台的安全连接没有建立，请联系管理员'
  expect([refused.headers.get('x-relay-error'), await refused.json()]).toEqual([
    'not-taken',
    { message: words },
  ])
  expect(report.mock.calls).toEqual([[`${untrusted} ${words} DEPTH_ZERO_SELF_SIGNED_CERT`]])

  // The browser repeats a request, and a device goes out of reach.
  const headers = { 'x-relay-id': 'repeated' }
  await order(platformUrl, { headers })
  await order(platformUrl, { headers })
  await expect(
    relay(`${platformUrl}/silent`, { signal: AbortSignal.timeout(100) }, reporting),
  ).rejects.toThrow()
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const connected = once(silent, 'connection')
  const waiting = order(dropping!).catch(() => {})
  await connected
  expect(report).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  expect(report).toHaveBeenLastCalledWith(`${dropping} 10 秒内没有建立连接`)

  await reporting.close()
  await waiting
  secure.close()
  silent.close()
})

it('names the server to use when an upload is sent elsewhere, and asks it nothing', async () => {
  const upload = await relay(`${platformUrl}/renamed`, { method: 'POST', body: 'x' })
  const { message } = await upload.json()
  expect(upload.headers.get('x-relay-error')).toBe('not-taken')
  expect(message).toMatch(/转到了 http:\/\/127\.0\.0\.1:\d+，请改用这个地址/)
  expect(platformCalls.at(-1)).toBe('/renamed')
})

it.each([
  ['', { 'x-relay-id': 'one' }, { 'x-relay-id': 'one' }],
  [
    ', also when a web server in between numbers it anew',
    { 'x-relay-id': 'two', 'x-request-id': 'a' },
    { 'x-relay-id': 'two', 'x-request-id': 'b' },
  ],
  [' from a device with an earlier version', { 'x-request-id': 'three' }, { 'x-request-id': 'three' }],
])('passes on once what a browser sends twice%s', async (_case, first, second) => {
  const order = (headers: Record<string, string>) =>
    relay(`${platformUrl}/order`, { method: 'POST', headers, body: '{}' })
  const before = platformCalls.length
  expect((await order(first)).status).toBe(201)
  expect((await order(second)).headers.get('x-relay-error')).toBe('no-reply')
  expect(platformCalls.slice(before)).toEqual(['/order'])
})

it('lets the browser keep only what can never change under its name', async () => {
  const caching = async (path: string) => (await fetch(host.url + path)).headers.get('cache-control')
  expect(await caching('/assets/app-1a2b.js')).toContain('immutable')
  expect(await caching('/')).toBe('no-cache')
  expect((await fetch(`${host.url}/..%2f..%2fetc/passwd`)).status).toBe(404)
})

it('has no web server in front keep an answer', async () => {
  const answers = [fetch(host.url), fetch(`${host.url}/app/ver/`), relay(`${platformUrl}/echo`)]
  for (const { headers } of await Promise.all(answers)) expect(headers.get('x-accel-expires')).toBe('0')
})

it('lets any number of requests flow through', async () => {
  const upload = async () =>
    (await relay(`${platformUrl}/length`, { method: 'POST', body: 'x'.repeat(900) })).text()
  expect(await Promise.all(Array.from({ length: 20 }, upload))).toEqual(Array(20).fill('900'))
})

it('lets answers wait while it holds as many as it may', async () => {
  const usual = await startHost({ folder, port: 0, allowedOrigins: [platformUrl], totalLimit: 1500 })
  const halves = Array.from({ length: 20 }, async () =>
    (await relay(`${platformUrl}/halves`, {}, usual)).text(),
  )
  const another = async () => {
    await relay(`${platformUrl}/echo`, { method: 'POST', body: 'x'.repeat(700) }, usual)
    return 'answered'
  }
  await expect.poll(() => Promise.race([another(), setTimeout(100, 'waits')])).toBe('waits')
  finishHalves()
  expect(await Promise.all(halves)).toEqual(Array(20).fill('x'.repeat(900)))
  await usual.close()
})

it('lets no device that went out of reach keep the others from their answers', async () => {
  const usual = await startHost({
    folder,
    port: 0,
    allowedOrigins: [platformUrl],
    totalLimit: PHOTOGRAPHS * 1.5,
    // The others get theirs after half of it. The rest is for a busy machine.
    timeout: 16_000,
  })
  const asked = platformCalls.length
  const silent = connect(usual.port, 'localhost').pause()
  const headers = Object.entries(fromApplication).map(([name, value]) => `${name}: ${value}\r\n`)
  silent.write(`GET /relay?to=${platformUrl}/photographs HTTP/1.1\r\nhost: x\r\n${headers.join('')}\r\n`)
  await expect.poll(() => platformCalls.length).toBeGreaterThan(asked)
  await setTimeout(500)
  const answer = await relay(`${platformUrl}/photographs`, {}, usual)
  expect((await answer.arrayBuffer()).byteLength).toBe(PHOTOGRAPHS)
  silent.destroy()
  await usual.close()
})

/** What `fetch` doesn't send. */
async function sendRaw(lines: string[], body = '', { port } = host): Promise<string> {
  const socket = connect(port, 'localhost')
  socket.write(`${lines.join('\r\n')}\r\nhost: x\r\nconnection: close\r\n\r\n${body}`)
  return text(socket)
}

it('gives up a device that went out of reach in the middle of a request', async () => {
  const headers = ['sec-fetch-site: same-origin', 'sec-fetch-dest: empty', 'content-length: 900']
  const half = [`POST /relay?to=${platformUrl}/echo HTTP/1.1`, ...headers]
  expect(await sendRaw(half, 'x'.repeat(500), impatient)).toBe('')
})

it.each(['//', '/\\', 'http://[', '*', '/relay?to=%', '/%'])('outlives a request for %s', async (path) => {
  expect(await sendRaw([`GET ${path} HTTP/1.1`])).toMatch(/^HTTP\/1.1 4/)
  expect((await fetch(host.url)).status).toBe(200)
})

it('passes no body on with a GET, which the server would take for another request', async () => {
  const hidden = 'GET /hidden HTTP/1.1\r\nhost: x\r\n\r\n'
  const answer = await sendRaw(
    [
      `GET /relay?to=${platformUrl}/echo HTTP/1.1`,
      'sec-fetch-site: same-origin',
      'sec-fetch-dest: empty',
      `content-length: ${hidden.length}`,
    ],
    hidden,
  )
  expect(answer).toContain('"path":"/echo"')
  expect(platformCalls).not.toContain('/hidden')
})

it('lets the page load only what belongs to it, and what servers send nothing at all', async () => {
  const page = (await fetch(host.url)).headers
  expect(page.get('content-security-policy')).toContain(
    "default-src 'self'; script-src 'self' 'wasm-unsafe-eval';",
  )
  expect(page.get('content-security-policy')).toContain("frame-ancestors 'none'")
  expect(page.get('x-content-type-options')).toBe('nosniff')
  expect(page.get('referrer-policy')).toBe('no-referrer')
  const passedOn = (await relay(`${platformUrl}/echo`)).headers
  expect(passedOn.get('content-security-policy')).toBe("default-src 'none'; sandbox")
  expect(passedOn.get('x-content-type-options')).toBe('nosniff')
})

it.each([
  ['gzip, deflate, br, zstd', 'br'],
  ['gzip;q=1.0, deflate', 'gzip'],
  ['identity', undefined],
])('sends files as small as a browser that accepts %s can read', async (accepted, expected) => {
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
])('packs what the platform answers to a device that takes %s as %s', async (accepted, packed, body) => {
  const usual = await startHost({ folder, port: 0, allowedOrigins: [platformUrl] })
  const answer = await relay(
    `${platformUrl}/echo`,
    { method: 'POST', headers: { 'accept-encoding': accepted }, body },
    usual,
  )
  expect(answer.headers.get('content-encoding')).toBe(packed)
  expect(await answer.json()).toMatchObject({ body })
  await usual.close()
})
