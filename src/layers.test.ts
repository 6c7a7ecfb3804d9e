/** Each folder may import only from the folders before it, so that a change affects only the folders after it. */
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

const IMPORT_PATTERN = /(?:from|import)\s*(\(?)\s*'([^']+)'/g

/**
 * The registration of a module counts as a part of `records`, which lists all kinds of records. Its dynamic imports
 * aren't checked.
 */
const REGISTRATION_PATTERN = /^modules\/[^/]+\/registration(\.ts)?$/

/** Returns the parts of a path below `src`, such as "modules", "archive" and "form.ts". */
const getFolders = (path: string): string[] =>
  REGISTRATION_PATTERN.test(path) ? ['records'] : path.split('/')

function resolveImport(file: string, imported: string): string {
  if (imported.startsWith('@/')) return imported.slice(2)
  return imported.startsWith('.') ? normalize(join(file, '..', imported)) : ''
}

const imports = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .filter((file) => /\.(ts|vue)$/.test(file) && !file.endsWith('.test.ts') && file.includes('/'))
  .flatMap((file) =>
    [...readFileSync(join('src', file), 'utf8').matchAll(IMPORT_PATTERN)]
      .filter(([, onDemand]) => !(onDemand && REGISTRATION_PATTERN.test(file)))
      .map(([, , imported]) => ({
        file,
        from: getFolders(file),
        to: getFolders(resolveImport(file, imported!)),
      })),
  )

const describeImports = (found: typeof imports) => found.map(({ file, to }) => `${file} ← ${to.join('/')}`)

it('has a layer for every folder', () => {
  const folders = readdirSync('src', { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? entry.name : [],
  )
  expect([...LAYERS].sort()).toEqual(folders.sort())
})

it.each(LAYERS)('%s imports nothing from a higher layer', (layer) => {
  const level = LAYERS.indexOf(layer)
  const upwardImports = imports.filter(({ from, to }) => from[0] === layer && LAYERS.indexOf(to[0]!) > level)
  expect(describeImports(upwardImports)).toEqual([])
})

it('lets no module import another one', () => {
  const importsBetweenModules = imports.filter(
    ({ from, to }) => from[0] === 'modules' && to[0] === 'modules' && from[1] !== to[1],
  )
  expect(describeImports(importsBetweenModules)).toEqual([])
})
