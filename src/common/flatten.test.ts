/*
 * Checks that nested keys are joined with dots, that lists and null stay whole, and that
 * `unflatten` reverses this.
 */
import { expect, it } from 'vitest'
import { flatten, unflatten } from './flatten'

it('flattens and restores a nested record with lists and null', () => {
  const nested = { a: { b: { c: '1' }, list: ['x'] }, more: 7, gone: null }
  expect(flatten(nested)).toEqual({ 'a.b.c': '1', 'a.list': ['x'], more: 7, gone: null })
  expect(unflatten(flatten(nested))).toEqual(nested)
})
