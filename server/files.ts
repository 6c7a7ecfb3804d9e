/**
 * The built application, read into memory once: a build that runs meanwhile can't mix its files with those of
 * the version being served.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, relative, sep } from 'node:path'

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

/** The build puts smaller copies beside its files. The first that a browser understands is sent. */
export const encodings = [
  { name: 'br', ending: '.br' },
  { name: 'gzip', ending: '.gz' },
] as const

interface StaticFile {
  body: Buffer
  copies: { encoding: string; body: Buffer }[]
  headers: Record<string, string>
}

export type StaticFiles = Map<string, StaticFile>

export async function loadFiles(folder: string): Promise<StaticFiles> {
  const files: StaticFiles = new Map()
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || encodings.some(({ ending }) => entry.name.endsWith(ending))) continue
    const path = join(entry.parentPath, entry.name)
    const address = `/${relative(folder, path).split(sep).join('/')}`
    const body = await readFile(path)
    files.set(address, {
      body,
      copies: await readCopies(path),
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

async function readCopies(path: string): Promise<StaticFile['copies']> {
  const copies = encodings.map(async ({ name, ending }) => ({
    encoding: name,
    body: await readFile(path + ending).catch(() => undefined),
  }))
  return (await Promise.all(copies)).flatMap(({ encoding, body }) => (body ? [{ encoding, body }] : []))
}

export function sendFile(files: StaticFiles, request: IncomingMessage, response: ServerResponse): void {
  const [path = '/'] = (request.url ?? '/').split('?')
  const file = files.get(path === '/' ? '/index.html' : path)
  if (!file) return void response.writeHead(404).end()
  if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end()
  if (request.headers['if-none-match'] === file.headers.etag) {
    return void response.writeHead(304, file.headers).end()
  }
  const accepted = String(request.headers['accept-encoding']).split(/[\s,;]+/)
  const copy = file.copies.find(({ encoding }) => accepted.includes(encoding))
  const { body } = copy ?? file
  response.writeHead(200, {
    ...file.headers,
    'content-length': body.length,
    ...(copy && { 'content-encoding': copy.encoding }),
  })
  response.end(request.method === 'HEAD' ? undefined : body)
}
