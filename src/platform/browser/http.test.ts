import { afterEach, expect, it, vi } from 'vitest'
import { createHttp } from './http'

afterEach(() => vi.unstubAllGlobals())

function answerWith(fetch: () => Promise<Response>) {
  vi.stubGlobal('location', { origin: 'https://app.test' })
  const stub = vi.fn(fetch)
  vi.stubGlobal('fetch', stub)
  return stub
}

it('sends requests to other origins through our host, body and headers unchanged', async () => {
  const fetch = answerWith(async () => new Response('{"code":200}', { status: 500 }))
  const url = 'http://10.0.0.5:8080/korvel-sys/up?a=1&b=2'
  const reply = await createHttp().request({
    url,
    method: 'POST',
    body: { a: '一' },
    headers: { token: 't' },
  })
  expect(reply).toEqual({ status: 500, data: { code: 200 } })
  expect(fetch).toHaveBeenCalledWith(
    `/relay?to=${encodeURIComponent(url)}`,
    expect.objectContaining({
      method: 'POST',
      body: '{"a":"一"}',
      headers: { 'content-type': 'application/json', token: 't' },
    }),
  )
})

const relayFailure = (reason: string) => async () =>
  new Response('{"message":"…"}', { status: 502, headers: { 'x-relay-error': reason } })

it.each([
  ['the host is away', () => Promise.reject(new TypeError('Failed to fetch')), /request:fail/],
  ['the platform is away', relayFailure('unreachable'), /request:fail/],
  ['the platform is slow', relayFailure('timeout'), /request:fail.*timeout/],
  ['the address is not allowed', relayFailure('refused'), /^不能访问 http:\/\/10\.0\.0\.5.*联系管理员/],
])('fails in a way callers can tell when %s', async (_case, fetch, message) => {
  answerWith(fetch)
  await expect(createHttp().request({ url: 'http://10.0.0.5/a' })).rejects.toThrow(message)
})

it('gives up after the time-out', async () => {
  vi.stubGlobal('location', { origin: 'https://app.test' })
  vi.stubGlobal(
    'fetch',
    (_url: string, { signal }: RequestInit) =>
      new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
  )
  await expect(createHttp().request({ url: 'http://10.0.0.5/a', timeout: 20 })).rejects.toThrow(
    /request:fail timeout/,
  )
})
