/**
 * Requests to the platforms. Their addresses are typed by people and often plain http on a local network, which a
 * secure page may not call. Such requests go to our own host, which passes them on to the origins it allows.
 */
import { parseExactly } from '../exact-json'
import type { HttpReply, HttpRequest, HttpService } from '../index'

const USUAL_TIMEOUT_MS = 120_000

function addressOf(url: string): string {
  if (url.startsWith('/')) return url
  const { origin, href } = new URL(url)
  return origin === location.origin ? href : `/relay?to=${encodeURIComponent(href)}`
}

function throwRelayFailure(reason: string, url: string, text: string): never {
  if (reason === 'refused') {
    throw new Error(`不能访问 ${new URL(url).origin}：这个服务器地址不在允许的范围内，请联系管理员添加。`)
  }
  throw new Error(`request:fail ${reason} ${text}`)
}

async function send({ url, method = 'GET', body, headers }: HttpRequest, signal: AbortSignal) {
  const response = await fetch(addressOf(url), {
    method,
    headers: body === undefined ? headers : { 'content-type': 'application/json', ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal,
  })
  return { response, text: await response.text() }
}

export function createHttp(): HttpService {
  return {
    async request(request): Promise<HttpReply> {
      const signal = AbortSignal.timeout(request.timeout ?? USUAL_TIMEOUT_MS)
      const { response, text } = await send(request, signal).catch((error) => {
        throw new Error(`request:fail ${signal.aborted ? 'timeout' : error}`, { cause: error })
      })
      const failure = response.headers.get('x-relay-error')
      if (failure) throwRelayFailure(failure, request.url, text)
      return { status: response.status, data: parseExactly(text) }
    },
  }
}
