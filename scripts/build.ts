/** Builds the application or the workbench if a source has changed since the last build. */
import { readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { compressFiles } from './compress'

const projectFolder = fileURLToPath(new URL('..', import.meta.url))

const applicationBuild = {
  root: '.',
  sources: ['src', 'public', 'index.html', 'vite.config.ts', 'package.json', 'package-lock.json'],
  output: 'dist',
  alias: [] as { find: RegExp; replacement: string }[],
}

const buildDefinitions = {
  application: applicationBuild,
  /** The application without its guards, to measure what they cost. */
  unguarded: {
    ...applicationBuild,
    output: '.cache/unguarded',
    alias: [{ find: /^\.\/guards$/, replacement: join(projectFolder, 'bench/no-guards.ts') }],
  },
  workbench: {
    root: 'bench',
    sources: ['src', 'bench', 'package-lock.json'],
    output: '.cache/workbench',
    alias: [],
  },
}

/** Suppresses the bundler's warnings about slow plugins. */
const rolldownOptions = { checks: { pluginTimings: false } }

/** Returns the build folder without building. Tests run in parallel and use the build that was made before them. */
export const getBuildFolder = (name: keyof typeof buildDefinitions): string =>
  join(projectFolder, buildDefinitions[name].output)

/** Builds if a source is newer than the last build. Returns the build folder. */
export async function buildIfNeeded(name: keyof typeof buildDefinitions): Promise<string> {
  const { root, sources, alias } = buildDefinitions[name]
  const buildFolder = getBuildFolder(name)
  const startTime = new Date()
  if (getLatestChangeTime(sources) <= getChangeTime(join(buildFolder, 'index.html'))) return buildFolder

  console.log(`Building the ${name}…`)
  // Builds into a new folder and then moves it, so that a failed build leaves the last one intact.
  const newBuildFolder = join(projectFolder, `.cache/build-${name}-${process.pid}`)
  try {
    await build({
      root: join(projectFolder, root),
      logLevel: 'warn',
      resolve: { alias },
      build: { outDir: newBuildFolder, emptyOutDir: true, rolldownOptions },
      worker: { rolldownOptions },
    })
    await compressFiles(newBuildFolder)
    // If a source changes during the build, the next start builds again.
    utimesSync(join(newBuildFolder, 'index.html'), startTime, startTime)
    rmSync(buildFolder, { recursive: true, force: true })
    renameSync(newBuildFolder, buildFolder)
  } finally {
    rmSync(newBuildFolder, { recursive: true, force: true })
  }
  return buildFolder
}

function getLatestChangeTime(sources: string[]): number {
  const paths = sources.flatMap((source) => {
    const path = join(projectFolder, source)
    if (!statSync(path).isDirectory()) return [path]
    return [path, ...readdirSync(path, { recursive: true }).map((name) => join(path, String(name)))]
  })
  return Math.max(...paths.map(getChangeTime))
}

function getChangeTime(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
