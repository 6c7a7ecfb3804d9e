/*
 * Tests which edits change a signature and which are deliberately missed because long texts, long
 * lists and deep nesting are shortened. Small builders create values just beyond those limits, and
 * the last test drives the snapshot guard through a form that changes between calls.
 */
import { expect, it } from 'vitest'
import { buildChangeSignature, formSnapshotGuard } from './change-signature'

const createNested = (depth: number, inner: unknown): unknown =>
  depth ? { a: createNested(depth - 1, inner) } : inner
/**
 * The middle starts at index 100, outside the 32 characters kept from each end, while padding
 * keeps the total at the given length.
 */
const createPhoto = (length: number, middle: string) =>
  `${'a'.repeat(100)}${middle}`.padEnd(length - 100, 'b') + 'c'.repeat(100)
/**
 * Index 119 is the 120th item, beyond the 100 that are signed.
 */
const createList = (length: number, at120 = 0) => Array.from({ length }, (_, i) => (i === 119 ? at120 : i))

// With six levels around it, the list sits at depth 6, where only its length is written: arr(2).
it.each([
  [{}, '{0}'],
  [[], '[0]'],
  [{ a: 1, b: 'x' }, '{2,a=1,b=x}'],
  [[null, true, () => 1], '[3,null,true,fn]'],
  [new Date(5), '{0}'],
  [createNested(6, [1, 2]), '{1,a={1,a={1,a={1,a={1,a={1,a=arr(2)}}}}}}'],
])('builds a short signature of %j', (value, signature) => {
  expect(buildChangeSignature(value)).toBe(signature)
})

it.each([
  ['ignores that a number becomes a text', { a: 1 }, { a: '1' }, false],
  ['detects an added key', { a: 1 }, { a: 1, b: undefined }, true],
  ['detects another order of the keys', { a: 1, b: 2 }, { b: 2, a: 1 }, true],
  ['detects undefined in place of null', { a: null }, { a: undefined }, true],
  ['ignores a change in the middle of a photo', createPhoto(300_000, 'x'), createPhoto(300_000, 'y'), false],
  ['detects another length of a photo', createPhoto(300_000, 'x'), createPhoto(300_001, 'x'), true],
  ['ignores a change after the 100th item', createList(150), createList(150, 7), false],
  ['detects an added item', createList(150), createList(151), true],
  ['ignores a change seven levels down', createNested(7, 1), createNested(7, 2), false],
])('%s', (_, before, after, changed) => {
  expect(buildChangeSignature(before) !== buildChangeSignature(after)).toBe(changed)
})

it('reports only changes since the last snapshot', () => {
  let form: Record<string, unknown> | undefined
  const guard = formSnapshotGuard(() => form)
  const edit = (value?: Record<string, unknown>) => {
    form = value
    return guard.hasUnsavedChanges()
  }
  // No snapshot exists yet, so this refresh does nothing and the next edit isn't reported.
  guard.refreshSnapshot()
  expect(edit({ a: 1 })).toBe(false)
  // An undefined form is signed like {}, as '{0}', so the later edit to {} is no change.
  edit(undefined)
  guard.captureSnapshot()
  expect([edit({}), edit({ a: 1 })]).toEqual([false, true])
  guard.refreshSnapshot()
  expect([edit({ a: 1 }), edit({ a: 2 })]).toEqual([false, true])
})
