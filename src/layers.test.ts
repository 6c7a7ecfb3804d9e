/** Imports point downwards only, so that a change reaches no further than what stands above it. */
import { readdirSync, readFileSync } from 'node:fs'
import { join, normalize } from 'node:path'
import { expect, it } from 'vitest'

const LAYERS = [
  'platform',
  'common',
  'logging',
  'config',
  'database',
  'dictionary',
  'records',
  'store',
  'navigation',
  'api',
  'sync',
  'devices',
  'guards',
  'widgets',
  'forms',
  'upload',
  'lists',
  'visits',
  'contracts',
  'diagnostics',
  'modules',
  'app',
]

const IMPORT = /(?:from|import)\s*(\(?)\s*'([^']+)'/g

/**
 * What a module says of its kind of records belongs to `records`, which lists them all. What it loads on demand
 * belongs to the module.
 */
const REGISTRATION = /^modules\/[^/]+\/registration(\.ts)?$/

/** The folder below `src`, and the folder in that one: "modules", "archive". */
const placeOf = (path: string): string[] => (REGISTRATION.test(path) ? ['records'] : path.split('/'))

function target(file: string, imported: string): string {
  if (imported.startsWith('@/')) return imported.slice(2)
  return imported.startsWith('.') ? normalize(join(file, '..', imported)) : ''
}

const imports = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .filter((file) => /\.(ts|vue)$/.test(file) && !file.endsWith('.test.ts') && file.includes('/'))
  .flatMap((file) =>
    [...readFileSync(join('src', file), 'utf8').matchAll(IMPORT)]
      .filter(([, onDemand]) => !(onDemand && REGISTRATION.test(file)))
      .map(([, , imported]) => ({ file, from: placeOf(file), to: placeOf(target(file, imported!)) })),
  )

const named = (found: typeof imports) => found.map(({ file, to }) => `${file} ← ${to.join('/')}`)

it('knows every folder', () => {
  const folders = readdirSync('src', { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? entry.name : [],
  )
  expect([...LAYERS].sort()).toEqual(folders.sort())
})

it.each(LAYERS)('%s imports nothing from above', (layer) => {
  const level = LAYERS.indexOf(layer)
  const upwards = imports.filter(({ from, to }) => from[0] === layer && LAYERS.indexOf(to[0]!) > level)
  expect(named(upwards)).toEqual([])
})

it('lets no module import another one', () => {
  const across = imports.filter(
    ({ from, to }) => from[0] === 'modules' && to[0] === 'modules' && from[1] !== to[1],
  )
  expect(named(across)).toEqual([])
})
