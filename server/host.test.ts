import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Host, startHost } from './host'

let platform: Server
let outsider: Server
let host: Host
let platformUrl: string
let outsiderUrl: string
const folder = mkdtempSync(join(tmpdir(), 'host-'))
let outsiderCalls = 0

async function listen(server: Server): Promise<string> {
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
    if (path === '/silent') return
    if (path === '/large') return response.end(Buffer.alloc(2000))
    if (path === '/moved') return response.writeHead(302, { location: '/echo' }).end()
    if (path === '/away') return response.writeHead(302, { location: outsiderUrl }).end()
    if (path === '/loop') return response.writeHead(302, { location: '/loop' }).end()
    let body = ''
    for await (const chunk of request) body += chunk
    const { 'content-type': type, cookie } = request.headers
    response.writeHead(201, { 'content-type': 'application/json', 'set-cookie': 'a=1' })
    response.end(JSON.stringify({ method: request.method, path, type, cookie, body }))
  })
  platformUrl = await listen(platform)
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'index.html'), '<title>page</title>')
  writeFileSync(join(folder, 'assets/app-1a2b.js'), 'start()')
  host = await startHost({
    folder,
    port: 0,
    allowedOrigins: [platformUrl, 'http://localhost:1'],
    timeout: 300,
    sizeLimit: 1000,
  })
})

afterAll(async () => {
  platform.closeAllConnections()
  platform.close()
  outsider.close()
  await host.close()
  rmSync(folder, { recursive: true })
})

function relay(target: string, init: RequestInit = {}) {
  const headers = { 'sec-fetch-site': 'same-origin', ...init.headers }
  return fetch(`${host.url}/relay?to=${encodeURIComponent(target)}`, { ...init, headers })
}

it('passes a request on, and back what the platform answers', async () => {
  const reply = await relay(`${platformUrl}/echo?name=王&page=2`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', cookie: 'session=1' },
    body: '{"id":1}',
  })
  expect(reply.status).toBe(201)
  expect(reply.headers.get('set-cookie')).toBeNull()
  expect(await reply.json()).toEqual({
    method: 'POST',
    path: `/echo?name=${encodeURIComponent('王')}&page=2`,
    type: 'application/json',
    body: '{"id":1}',
  })
  expect(await (await relay(`${platformUrl}/moved`, { method: 'POST', body: 'x' })).json()).toMatchObject({
    method: 'GET',
    path: '/echo',
  })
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
  ['a redirect to another origin', () => relay(`${platformUrl}/away`), 403, 'refused'],
  ['endless redirects', () => relay(`${platformUrl}/loop`), 403, 'refused'],
  ['another method', () => relay(`${platformUrl}/echo`, { method: 'DELETE' }), 403, 'refused'],
  [
    'another site’s page',
    () => relay(`${platformUrl}/echo`, { headers: { 'sec-fetch-site': 'cross-site' } }),
    403,
    'refused',
  ],
  ['a large request', () => relay(platformUrl, { method: 'POST', body: 'x'.repeat(1001) }), 413, 'too-large'],
  ['a large reply', () => relay(`${platformUrl}/large`), 413, 'too-large'],
  ['a platform that is silent', () => relay(`${platformUrl}/silent`), 504, 'timeout'],
  ['a platform that is not there', () => relay('http://localhost:1/'), 502, 'unreachable'],
])('says why it does not pass on %s', async (_case, send, status, reason) => {
  const reply = await send()
  expect([reply.status, reply.headers.get('x-relay-error')]).toEqual([status, reason])
  expect(await reply.json()).toEqual({ message: expect.stringMatching(/./) })
  expect(outsiderCalls).toBe(0)
})

it('lets the browser keep only what can never change under its name', async () => {
  const caching = async (path: string) => (await fetch(host.url + path)).headers.get('cache-control')
  expect(await caching('/assets/app-1a2b.js')).toContain('immutable')
  expect(await caching('/')).toBe('no-cache')
  expect((await fetch(`${host.url}/..%2f..%2fetc/passwd`)).status).toBe(404)
})
