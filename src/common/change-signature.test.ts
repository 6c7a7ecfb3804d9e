import { expect, it } from 'vitest'
import { buildChangeSignature, formSnapshotGuard } from './change-signature'

const nested = (depth: number, inner: unknown): unknown => (depth ? { a: nested(depth - 1, inner) } : inner)
const photo = (length: number, middle: string) =>
  `${'a'.repeat(100)}${middle}`.padEnd(length - 100, 'b') + 'c'.repeat(100)
const list = (length: number, at120 = 0) => Array.from({ length }, (_, i) => (i === 119 ? at120 : i))

it.each([
  [{}, '{0}'],
  [[], '[0]'],
  [{ a: 1, b: 'x' }, '{2,a=1,b=x}'],
  [[null, true, () => 1], '[3,null,true,fn]'],
  [new Date(5), '{0}'],
  [nested(6, [1, 2]), '{1,a={1,a={1,a={1,a={1,a={1,a=arr(2)}}}}}}'],
])('reduces %j to a short text', (value, signature) => {
  expect(buildChangeSignature(value)).toBe(signature)
})

it.each([
  ['a number typed again', { a: 1 }, { a: '1' }, false],
  ['a key added', { a: 1 }, { a: 1, b: undefined }, true],
  ['keys in another order', { a: 1, b: 2 }, { b: 2, a: 1 }, true],
  ['nothing instead of null', { a: null }, { a: undefined }, true],
  ['a photo of the same length and ends', photo(300_000, 'x'), photo(300_000, 'y'), false],
  ['a photo of another length', photo(300_000, 'x'), photo(300_001, 'x'), true],
  ['the 120th item', list(150), list(150, 7), false],
  ['one item more', list(150), list(151), true],
  ['a value seven levels down', nested(7, 1), nested(7, 2), false],
])('sees a change: %s', (_, before, after, changed) => {
  expect(buildChangeSignature(before) !== buildChangeSignature(after)).toBe(changed)
})

it('asks only about changes since the last snapshot', () => {
  let form: Record<string, unknown> | undefined
  const guard = formSnapshotGuard(() => form)
  const edit = (value?: Record<string, unknown>) => {
    form = value
    return guard.hasUnsavedChanges()
  }
  guard.refreshSnapshot()
  expect(edit({ a: 1 })).toBe(false)
  edit(undefined)
  guard.captureSnapshot()
  expect([edit({}), edit({ a: 1 })]).toEqual([false, true])
  guard.refreshSnapshot()
  expect([edit({ a: 1 }), edit({ a: 2 })]).toEqual([false, true])
})
