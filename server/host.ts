/** Serves the built application and forwards its requests to the servers. */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import packageJson from '../package.json' with { type: 'json' }
import { loadFiles, sendFile } from './files'
import { createRelay, type RelaySettings } from './relay'

export interface HostSettings extends RelaySettings {
  /** Contains the built application. */
  folder: string
  /** With 0, the system selects a free port. */
  port: number
  /** Sent to the application: the server that it suggests for synchronising, and the website for ECG garments. */
  addresses?: { platform?: string; ecg?: string }
  /** Version of the built application. Devices with a lower one offer the update. */
  version?: number
}

export interface Host {
  url: string
  port: number
  close(): Promise<void>
}

const contentSecurityPolicy = [
  "default-src 'self'",
  // Allows WebAssembly, which the database engine needs.
  "script-src 'self' 'wasm-unsafe-eval'",
  "img-src 'self' data: blob:",
  // The controls' icon font is embedded in their style sheet.
  "font-src 'self' data:",
  // The ECG page shows an external website in a frame.
  'frame-src http: https:',
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

function sendJson(response: ServerResponse, data: unknown): void {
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
    // Some reverse proxies cache replies in spite of `cache-control`, and obey only this header.
    response.setHeader('x-accel-expires', '0')
    if (/^\/relay($|\?)/.test(request.url ?? '')) void relay(request, response)
    else if (request.url === '/settings.json') sendJson(response, { ...addresses, time: Date.now() })
    else if (request.url?.startsWith('/app/ver/')) sendJson(response, { version })
    else sendFile(files, request, response)
  })
  // Frees the memory of replies to devices that have disconnected without closing the connection.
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
