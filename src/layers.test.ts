/** Imports point downwards only, so that a change reaches no further than what stands above it. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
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
  'upload',
  'devices',
  'widgets',
  'forms',
  'lists',
  'visits',
  'diagnostics',
  'modules',
  'app',
]

const levelOf = (path: string) => LAYERS.indexOf(path.split('/')[0]!)

it.each(LAYERS)('%s imports nothing from above', (layer) => {
  const files = readdirSync(join('src', layer), { recursive: true, encoding: 'utf8' })
  const upwards = files
    .filter((file) => /\.(ts|vue)$/.test(file) && !file.endsWith('.test.ts'))
    .flatMap((file) => {
      const source = readFileSync(join('src', layer, file), 'utf8')
      const imported = [...source.matchAll(/from '@\/([^']+)'/g)].map(([, path]) => path!)
      return imported.filter((path) => levelOf(path) > levelOf(layer)).map((path) => `${file} ← ${path}`)
    })
  expect(upwards).toEqual([])
})
