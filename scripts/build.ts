/** Builds the application into dist/ when a source is newer than the last build. */
import { readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'

const root = fileURLToPath(new URL('..', import.meta.url))
const sources = ['src', 'public', 'index.html', 'vite.config.ts', 'package-lock.json']

export async function buildIfNeeded(): Promise<string> {
  const folder = join(root, 'dist')
  const started = new Date()
  if (newestChange(sources.map((path) => join(root, path))) <= changeTime(join(folder, 'index.html')))
    return folder
  console.log('Building the application…')
  // Built beside and moved into place whole: an interrupted build leaves the last one as it was.
  const fresh = join(root, `.cache/build-${process.pid}`)
  await build({ root, logLevel: 'warn', build: { outDir: fresh, emptyOutDir: true } })
  utimesSync(join(fresh, 'index.html'), started, started)
  rmSync(folder, { recursive: true, force: true })
  renameSync(fresh, folder)
  return folder
}

function newestChange(paths: string[]): number {
  return Math.max(
    ...paths.flatMap((path) =>
      statSync(path).isDirectory()
        ? [path, ...readdirSync(path, { recursive: true }).map((name) => join(path, String(name)))].map(
            changeTime,
          )
        : changeTime(path),
    ),
  )
}

function changeTime(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
