/*
 * Checks which differently written values count as the same, and that only real differences are
 * reported as changes.
 */
import { expect, it } from 'vitest'
import { getChanges, isSameValue } from './versions'

it.each<[one: unknown, other: unknown, same: boolean]>([
  [5, '5', true],
  ['5', '5.0', true],
  ['05', '5', false],
  // JavaScript rounds both to the same number.
  ['1672793146020962305', '1672793146020962304', false],
  ['2024-03-01', '2024-03-01 00:00:00', true],
  ['2024-03-01', '2024-03-01 08:00:00', false],
  ['11010519491231002x', '11010519491231002X', true],
  ['x', 'X', false],
  ['', null, true],
  [undefined, [], true],
  [0, '', false],
  [{ a: 1, b: '' }, { a: '1' }, true],
  [[{ a: 1 }], [{ a: 1 }, { a: 2 }], false],
  [{ a: { b: [1] } }, { a: { b: [2] } }, false],
])('treats %j and %j as the same value: %s', (one, other, same) => {
  // Each pair is compared in both orders, because the text comparison tests its patterns for ID
  // numbers and dates only on the first argument.
  expect([isSameValue(one, other), isSameValue(other, one)]).toEqual([same, same])
})

it('returns changed values, including deleted ones', () => {
  // `a` is left out because 1 and "1" are the same, and `c` because "" and null are both empty.
  expect(getChanges({ a: 1, b: '139', c: '' }, { a: '1', b: '', c: null, d: '2' })).toEqual({ b: '', d: '2' })
})
