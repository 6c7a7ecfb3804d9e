/**
 * Requests to the server of a synchronisation. Its address comes from the synchronisation form, not from the storage.
 */
import { translateError } from '@/common/errors'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'
import { type Credentials, getPasswordDigest } from './credentials'

/** The address field contains it until the doctor types an address. */
export const INITIAL_ADDRESS = 'http://'

/** Adds a missing "http://", removes whitespace and turns full-width characters of Chinese keyboards into ASCII. */
export function normalizeServerAddress(typedAddress: string): string {
  const address = typedAddress
    .normalize('NFKC')
    .replace(/[\s\p{Cf}]/gu, '')
    .replace(/。/g, '.')
  if (!address || address === INITIAL_ADDRESS || address === 'https://') return address
  return (/^https?:\/\//i.test(address) ? address : `http://${address}`).replace(/[/.]+$/, '')
}

export interface ServerLogin extends Credentials {
  /** The server's address. */
  posturl: string
  /** 0 for the system server, 1 for the client server. */
  tongbType: number
}

export interface SyncServer {
  posturl: string
  /** The storage key of this server's address. */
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
  msg: string
  status: number
}

/** Indexed by `tongbType`. */
const SERVERS_BY_TYPE = [
  { contextRoot: 'korvel-sys', addressKey: 'sysWebUrl' },
  { contextRoot: 'korvel-pc', addressKey: 'pcWebUrl' },
] as const

export function toServer(form: ServerLogin): SyncServer {
  const { posturl, account, tongbType } = form
  const { contextRoot, addressKey } = SERVERS_BY_TYPE[tongbType === 1 ? 1 : 0]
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

/** Returns the server's message, or else describes the HTTP status. */
export function explainRefusal({ msg, status }: ServerReply): string {
  if (msg) return translateError(msg)
  const explanation = status === 200 ? '服务器的答复无法识别' : translateError({ statusCode: status })
  return `${explanation}，请核对服务器地址`
}

/** Returns the message for an error. If the host can't reach the server, also asks the doctor to check its address. */
export function explainFailure(error: unknown): string {
  const message = translateError(error)
  return /unreachable/.test(String(error)) ? `${message}；网络正常时请核对服务器地址` : message
}
