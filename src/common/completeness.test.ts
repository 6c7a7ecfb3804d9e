/*
 * Tests the percentage of filled fields as rounded text, including groups and exclusions.
 */
import { expect, it } from 'vitest'
import { getCompeleteData } from './completeness'

// In the first case only "a" is empty, so 2 of 3 fields give 66.7 and '67'. In the fourth, 7 of 8
// give 87.5 and '88'.
it.each([
  ['a missing key counts as filled', { a: '', b: 0 }, ['a', 'b', 'c'], [], '67'],
  ['one value fills a group', { a: '', b: 'x' }, ['a:b'], [], '100'],
  ['an empty group counts once', { a: '', b: '', c: 1 }, ['a:b', 'c'], [], '50'],
  ['halves are rounded up', { a: '' }, ['a', ...'bcdefgh'], [], '88'],
  ['excluded fields don’t count', { a: '', b: '' }, ['a', 'b', 'c'], ['a'], '50'],
  ['0 if all fields are excluded', { a: '' }, ['a'], ['a'], '0'],
])('calculates the percentage of filled fields: %s', (_, record, fields, excludedFields, percent) => {
  expect(getCompeleteData(record, fields, excludedFields)).toBe(percent)
})
