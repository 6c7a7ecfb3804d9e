/** Builds what a browser is served, when a source is newer than the last build. */
import { readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { compressFiles } from './compress'

const project = fileURLToPath(new URL('..', import.meta.url))

const application = {
  root: '.',
  sources: ['src', 'public', 'index.html', 'vite.config.ts', 'package.json', 'package-lock.json'],
  output: 'dist',
  alias: [] as { find: RegExp; replacement: string }[],
}

const builds = {
  application,
  /** For measurements: the application without what watches over it. */
  unguarded: {
    ...application,
    output: '.cache/unguarded',
    alias: [{ find: /^\.\/guards$/, replacement: join(project, 'bench/no-guards.ts') }],
  },
  workbench: {
    root: 'bench',
    sources: ['src', 'bench', 'package-lock.json'],
    output: '.cache/workbench',
    alias: [],
  },
}

/** How long each step took is of no use to whoever starts the application. */
const rolldownOptions = { checks: { pluginTimings: false } }

/** For tests, which run side by side and take what was built before them, although a source may have changed since. */
export const getBuildFolder = (name: keyof typeof builds): string => join(project, builds[name].output)

/** Answers the folder of the finished build. */
export async function buildIfNeeded(name: keyof typeof builds): Promise<string> {
  const { root, sources, alias } = builds[name]
  const folder = getBuildFolder(name)
  const started = new Date()
  if (newestChange(sources) <= changeTime(join(folder, 'index.html'))) return folder

  console.log(`Building the ${name}…`)
  // Built beside and moved into place whole: a build that fails leaves the last one as it was.
  const fresh = join(project, `.cache/build-${name}-${process.pid}`)
  try {
    await build({
      root: join(project, root),
      logLevel: 'warn',
      resolve: { alias },
      build: { outDir: fresh, emptyOutDir: true, rolldownOptions },
      worker: { rolldownOptions },
    })
    await compressFiles(fresh)
    utimesSync(join(fresh, 'index.html'), started, started)
    rmSync(folder, { recursive: true, force: true })
    renameSync(fresh, folder)
  } finally {
    rmSync(fresh, { recursive: true, force: true })
  }
  return folder
}

function newestChange(sources: string[]): number {
  const paths = sources.flatMap((source) => {
    const path = join(project, source)
    if (!statSync(path).isDirectory()) return [path]
    return [path, ...readdirSync(path, { recursive: true }).map((name) => join(path, String(name)))]
  })
  return Math.max(...paths.map(changeTime))
}

function changeTime(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
