/*
 * Runs `createHttp` against a stubbed `fetch`, so that no request leaves the test. The first test
 * checks what the host receives and that a server's own error status still counts as a reply. The
 * table then pairs failures with the expected message and with whether the error is a
 * `NotSentError`, and the last test lets the timeout run out.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { NotSentError } from '../index'
import { createHttp } from './http'

afterEach(() => vi.unstubAllGlobals())

/**
 * The origin differs from those of the tested addresses, so the requests go to `/relay`. `onLine`
 * decides whether a failed fetch becomes a `NotSentError`. Returns the mock, so that a test can
 * inspect its calls.
 */
function stubFetch(fetch: () => Promise<Response>, onLine = true) {
  vi.stubGlobal('location', { origin: 'https://app.test' })
  vi.stubGlobal('navigator', { onLine })
  const stub = vi.fn(fetch)
  vi.stubGlobal('fetch', stub)
  return stub
}

it('sends requests to other origins through the host, with body and headers unchanged', async () => {
  const fetch = stubFetch(async () => new Response('{"code":200}', { status: 500 }))
  const url = 'http://10.0.0.5:8080/korvel-sys/up?a=1&b=2'
  const reply = await createHttp().request({
    url,
    method: 'POST',
    body: { a: '一' },
    headers: { token: 't' },
  })
  expect(reply).toEqual({ status: 500, data: { code: 200 } })
  expect(fetch).toHaveBeenCalledWith(
    '/relay',
    expect.objectContaining({
      method: 'POST',
      body: '{"a":"一"}',
      headers: {
        'content-type': 'application/json',
        token: 't',
        'x-relay-id': expect.any(String),
        'x-request-id': expect.any(String),
        'x-relay-to': url,
      },
    }),
  )
})

/**
 * For `too-large`, the error's message is exactly the one in this body, whereas `refused` ignores
 * the body and names the origin instead.
 */
const relayFailure = (reason: string) => async () =>
  new Response('{"message":"数据超过 64 MB"}', { status: 502, headers: { 'x-relay-error': reason } })
const failToFetch = () => Promise.reject(new TypeError('Failed to fetch'))

it.each([
  ['the host is unreachable', failToFetch, true, /request:fail/, 'may have arrived'],
  ['the device is offline', failToFetch, false, /request:fail/, 'not sent'],
  [
    'the server is unreachable',
    relayFailure('unreachable'),
    true,
    /unreachable http:\/\/10\.0\.0\.5 /,
    'not sent',
  ],
  ['the connection breaks', relayFailure('no-reply'), true, /request:fail/, 'may have arrived'],
  ['the server is slow', relayFailure('timeout'), true, /request:fail.*timeout/, 'may have arrived'],
  ['the request is too large', relayFailure('too-large'), true, /^数据超过 64 MB$/, 'not sent'],
  [
    'the server redirects the request unprocessed',
    relayFailure('not-taken'),
    true,
    /^数据超过 64 MB$/,
    'not sent',
  ],
  ['the reply is too large', relayFailure('reply-too-large'), true, /^数据超过 64 MB$/, 'may have arrived'],
  [
    'the address isn’t allowed',
    relayFailure('refused'),
    true,
    /^不能访问 http:\/\/10\.0\.0\.5.*联系管理员/,
    'not sent',
  ],
])('reports whether the request may have arrived when %s', async (_case, fetch, onLine, message, outcome) => {
  stubFetch(fetch, onLine)
  // Turns the rejection into a value, so that both its message and its class can be checked. A
  // reply has no `message`, so an unexpected success fails the test, too.
  const error = await createHttp()
    .request({ url: 'http://10.0.0.5/a' })
    .catch((reason) => reason)
  expect(error.message).toMatch(message)
  expect(error instanceof NotSentError).toBe(outcome === 'not sent')
})

it('gives up after the timeout', async () => {
  vi.stubGlobal('location', { origin: 'https://app.test' })
  vi.stubGlobal('navigator', { onLine: true })
  // Settles only when the signal aborts, so the request can end only through its own timer, here
  // after 20 ms.
  vi.stubGlobal(
    'fetch',
    (_url: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
  )
  await expect(createHttp().request({ url: 'http://10.0.0.5/a', timeout: 20 })).rejects.toThrow(
    /request:fail timeout/,
  )
})
