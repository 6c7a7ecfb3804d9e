/** Serves the built application from memory, so that a new build can't mix its files with those being served. */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join, relative, sep } from 'node:path'

const contentTypes: Record<string, string> = {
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

/** Formats of the compressed copies that the build writes beside each file, the smallest first. */
export const encodings = [
  { name: 'br', ending: '.br' },
  { name: 'gzip', ending: '.gz' },
] as const

interface StaticFile {
  body: Buffer
  /** Compressed copies of the body. */
  copies: { encoding: string; body: Buffer }[]
  headers: Record<string, string>
}

export type StaticFiles = Map<string, StaticFile>

export async function loadFiles(folder: string): Promise<StaticFiles> {
  const files: StaticFiles = new Map()
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || encodings.some(({ ending }) => entry.name.endsWith(ending))) continue
    const path = join(entry.parentPath, entry.name)
    const urlPath = `/${relative(folder, path).split(sep).join('/')}`
    const body = await readFile(path)
    files.set(urlPath, {
      body,
      copies: await readCompressedCopies(path),
      headers: {
        'content-type': contentTypes[extname(path)] ?? 'application/octet-stream',
        etag: `"${createHash('sha1').update(body).digest('base64url')}"`,
        // File names under assets/ contain a hash of their content. All other files must be revalidated.
        'cache-control': urlPath.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
        vary: 'accept-encoding',
      },
    })
  }
  return files
}

async function readCompressedCopies(path: string): Promise<StaticFile['copies']> {
  const copyPromises = encodings.map(async ({ name, ending }) => ({
    encoding: name,
    body: await readFile(path + ending).catch(() => undefined),
  }))
  return (await Promise.all(copyPromises)).flatMap(({ encoding, body }) => (body ? [{ encoding, body }] : []))
}

export function sendFile(files: StaticFiles, request: IncomingMessage, response: ServerResponse): void {
  const [path = '/'] = (request.url ?? '/').split('?')
  const file = files.get(path === '/' ? '/index.html' : path)
  if (!file) return void response.writeHead(404).end()
  if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405).end()
  if (request.headers['if-none-match'] === file.headers.etag) {
    return void response.writeHead(304, file.headers).end()
  }
  const acceptedEncodings = String(request.headers['accept-encoding']).split(/[\s,;]+/)
  const compressedCopy = file.copies.find(({ encoding }) => acceptedEncodings.includes(encoding))
  const { body } = compressedCopy ?? file
  response.writeHead(200, {
    ...file.headers,
    'content-length': body.length,
    ...(compressedCopy && { 'content-encoding': compressedCopy.encoding }),
  })
  response.end(request.method === 'HEAD' ? undefined : body)
}
