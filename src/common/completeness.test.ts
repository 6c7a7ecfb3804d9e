import { expect, it } from 'vitest'
import { getCompeleteData } from './completeness'

it.each([
  ['an absent field is filled', { a: '', b: 0 }, ['a', 'b', 'c'], [], '67'],
  ['a group needs one member', { a: '', b: 'x' }, ['a:b'], [], '100'],
  ['an empty group counts once', { a: '', b: '', c: 1 }, ['a:b', 'c'], [], '50'],
  ['halves go up', { a: '' }, ['a', ...'bcdefgh'], [], '88'],
  ['hidden fields are left out', { a: '', b: '' }, ['a', 'b', 'c'], ['a'], '50'],
  ['nothing left to fill', { a: '' }, ['a'], ['a'], '0'],
])('counts what is filled in: %s', (_, record, fields, excluded, percent) => {
  expect(getCompeleteData(record, fields, excluded)).toBe(percent)
})
