import { expect, it } from 'vitest'
import { flatten, unflatten } from './flatten'

it('keeps every value of a record in parts, also lists and what no form knows', () => {
  const parts = { a: { b: { c: '1' }, list: ['x'] }, more: 7, gone: null }
  expect(flatten(parts)).toEqual({ 'a.b.c': '1', 'a.list': ['x'], more: 7, gone: null })
  expect(unflatten(flatten(parts))).toEqual(parts)
})
