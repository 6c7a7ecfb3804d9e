/** The server that a synchronisation talks to: the one whose address was just typed, not the stored one. */
import { translateError } from '@/common/errors'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'
import { type Credentials, getPasswordDigest } from './credentials'

export const NO_ADDRESS = 'http://'

/**
 * The address as it is meant: people leave out the beginning, keyboards add a blank at the end, and a Chinese one writes
 * its own signs.
 */
export function normalizeServerAddress(typed: string): string {
  const address = typed
    .normalize('NFKC')
    .replace(/[\s\p{Cf}]/gu, '')
    .replace(/。/g, '.')
  if (!address || address === NO_ADDRESS || address === 'https://') return address
  return (/^https?:\/\//i.test(address) ? address : `http://${address}`).replace(/[/.]+$/, '')
}

export interface ServerLogin extends Credentials {
  /** The server's address. */
  posturl: string
  /** 0 asks the system server, 1 the client server. */
  tongbType: number
}

export interface Server {
  posturl: string
  /** Where its address is kept for later calls. */
  addressKey: 'sysWebUrl' | 'pcWebUrl'
  account: string
  call(path: string, options?: CallOptions): Promise<ServerReply>
}

interface CallOptions {
  fields?: Record<string, unknown>
  timeout?: number
}

export interface ServerReply {
  ok: boolean
  data: unknown
  /** The server’s own words. */
  msg: string
  status: number
}

/** By the form's choice. */
const servers = [
  { contextRoot: 'korvel-sys', addressKey: 'sysWebUrl' },
  { contextRoot: 'korvel-pc', addressKey: 'pcWebUrl' },
] as const

export function toServer(form: ServerLogin): Server {
  const { posturl, account, tongbType } = form
  const { contextRoot, addressKey } = servers[tongbType === 1 ? 1 : 0]
  const credentials = { account, password: getPasswordDigest(form) }
  return {
    posturl,
    addressKey,
    account,
    async call(path, { fields, timeout } = {}) {
      if (!URL.canParse(posturl)) throw new Error('服务器地址不完整，请核对后重试')
      const { status, data: body } = await platform.http.request({
        url: `${posturl}/${contextRoot}/${path}`,
        method: 'POST',
        body: { ...credentials, ...fields },
        timeout,
      })
      const { code, msg, data } = isRecord(body) ? body : {}
      return { ok: String(code) === '200', data, msg: msg ? String(msg) : '', status }
    },
  }
}

/** Why the server didn't give what it was asked for. */
export function explainRefusal({ msg, status }: ServerReply): string {
  if (msg) return translateError(msg)
  const answered = status === 200 ? '服务器的答复无法识别' : translateError({ statusCode: status })
  return `${answered}，请核对服务器地址`
}

/** Why there was no answer. The host tells a server that it can't reach from a network that is gone. */
export function explainFailure(error: unknown): string {
  const text = translateError(error)
  return /unreachable/.test(String(error)) ? `${text}；网络正常时请核对服务器地址` : text
}
