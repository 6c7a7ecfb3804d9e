/** Serves the built application and passes its requests on to the servers. */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import packageJson from '../package.json' with { type: 'json' }
import { loadFiles, sendFile } from './files'
import { createRelay, type RelaySettings } from './relay'

export interface HostSettings extends RelaySettings {
  /** The built application. */
  folder: string
  /** 0 takes any free one. */
  port: number
  /** Addresses that the application offers: what stands ready in its fields and behind its cards. */
  addresses?: { platform?: string; ecg?: string }
  /** Of the application in the folder: devices with a lower one are offered it. */
  version?: number
}

export interface Host {
  url: string
  port: number
  close(): Promise<void>
}

const contentSecurityPolicy = [
  "default-src 'self'",
  // The database engine is WebAssembly.
  "script-src 'self' 'wasm-unsafe-eval'",
  "img-src 'self' data: blob:",
  // The icon font of the controls stands in their style sheet.
  "font-src 'self' data:",
  // One page shows outside web pages.
  'frame-src http: https:',
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

function sendData(response: ServerResponse, data: unknown): void {
  response.setHeader('cache-control', 'no-store')
  response.setHeader('content-type', 'application/json')
  response.end(JSON.stringify(data))
}

export async function startHost({
  folder,
  port,
  addresses = {},
  version = packageJson.versionCode,
  ...relaySettings
}: HostSettings): Promise<Host> {
  const files = await loadFiles(folder)
  const relay = createRelay(relaySettings)
  const server = createServer((request, response) => {
    response.setHeader('content-security-policy', contentSecurityPolicy)
    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader('referrer-policy', 'no-referrer')
    // Some web servers in front are set up to keep answers whatever `cache-control` says, and heed only this.
    response.setHeader('x-accel-expires', '0')
    if (/^\/relay($|\?)/.test(request.url ?? '')) void relay(request, response)
    else if (request.url === '/settings.json') sendData(response, { ...addresses, time: Date.now() })
    else if (request.url?.startsWith('/app/ver/')) sendData(response, { version })
    else sendFile(files, request, response)
  })
  // A device that went out of reach must not keep its reply in memory for ever.
  server.timeout = 180_000
  server.listen(port)
  await once(server, 'listening')
  const address = server.address() as AddressInfo
  return {
    url: `http://localhost:${address.port}`,
    port: address.port,
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}
