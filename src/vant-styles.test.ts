/** Each control from Vant has its own style sheet, and may be invisible without it. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'

const toKebabCase = (name: string) => name.replace(/\B[A-Z]/g, '-$&').toLowerCase()

function findImportedControls(): string[] {
  const importLists = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(ts|vue)$/.test(file))
    .map((file) => readFileSync(join('src', file), 'utf8'))
    .flatMap((source) => [...source.matchAll(/import \{([^}]+)\} from 'vant'/g)])
  // Skips types and aliases, such as `VanIcon` in `Icon as VanIcon`.
  const controls = importLists.flatMap(([, list]) => list!.match(/(?<!type |as )\b[A-Z]\w+/g) ?? [])
  return [...new Set(controls.map(toKebabCase))]
}

it('imports the styles of exactly those controls that are imported from Vant', () => {
  const styles = readFileSync('src/main.ts', 'utf8').matchAll(/'vant\/es\/(.+)\/style'/g)
  expect([...styles].map(([, control]) => control).sort()).toEqual(findImportedControls().sort())
})
