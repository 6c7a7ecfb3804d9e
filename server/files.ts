/**
 * The built application, read into memory once: a build that runs meanwhile can't mix its files with those of
 * the version being served.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, relative, sep } from 'node:path'
import { gzipSync } from 'node:zlib'

const types: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
}

interface StaticFile {
  body: Buffer
  gzipped: Buffer
  headers: Record<string, string>
}

export type StaticFiles = Map<string, StaticFile>

export async function loadFiles(folder: string): Promise<StaticFiles> {
  const files: StaticFiles = new Map()
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue
    const path = join(entry.parentPath, entry.name)
    const address = `/${relative(folder, path).split(sep).join('/')}`
    const body = await readFile(path)
    files.set(address, {
      body,
      gzipped: gzipSync(body),
      headers: {
        'content-type': types[extname(path)] ?? 'application/octet-stream',
        etag: `"${createHash('sha1').update(body).digest('base64url')}"`,
        // Names under assets/ change with their content; everything else has to be asked for anew.
        'cache-control': address.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
        vary: 'accept-encoding',
      },
    })
  }
  return files
}

export function sendFile(files: StaticFiles, request: IncomingMessage, response: ServerResponse): void {
  const { pathname } = new URL(request.url ?? '/', 'http://host')
  const file = files.get(pathname === '/' ? '/index.html' : pathname)
  if (!file) return void response.writeHead(404).end()
  if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end()
  if (request.headers['if-none-match'] === file.headers.etag) {
    return void response.writeHead(304, file.headers).end()
  }
  const zipped = /\bgzip\b/.test(String(request.headers['accept-encoding']))
  const body = zipped ? file.gzipped : file.body
  response.writeHead(200, {
    ...file.headers,
    'content-length': body.length,
    ...(zipped && { 'content-encoding': 'gzip' }),
  })
  response.end(request.method === 'HEAD' ? undefined : body)
}
