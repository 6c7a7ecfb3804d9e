/** Vant’s controls have separate style sheets. Without its own, a control may be invisible. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'

const toKebabCase = (name: string) => name.replace(/\B[A-Z]/g, '-$&').toLowerCase()

function findImportedControls(): string[] {
  const importLists = readdirSync('src', { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(ts|vue)$/.test(file))
    .map((file) => readFileSync(join('src', file), 'utf8'))
    .flatMap((source) => [...source.matchAll(/import \{([^}]+)\} from 'vant'/g)])
  // Skips types, and the names that controls have in the importing file.
  const controls = importLists.flatMap(([, list]) => list!.match(/(?<!type |as )\b[A-Z]\w+/g) ?? [])
  return [...new Set(controls.map(toKebabCase))]
}

it('imports the style of each control that is imported from Vant', () => {
  const styles = readFileSync('src/main.ts', 'utf8').matchAll(/'vant\/es\/(.+)\/style'/g)
  expect([...styles].map(([, control]) => control).sort()).toEqual(findImportedControls().sort())
})
