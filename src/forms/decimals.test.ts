/*
 * Runs typed amounts through the limiter with one decimal and a maximum of 999.9.
 */
import { expect, it } from 'vitest'
import { limitDecimals } from './decimals'

it.each([
  ['12.34', '12.3', '只能一位小数'],
  ['1.2.3', '1.2', '只能一位小数'],
  ['1000', '999.9', '最大999.9'],
  ['12a', '12', undefined],
  ['12.', '12.', undefined],
])('keeps of %j what an amount of alcohol can be', (typed, text, warning) => {
  // `toEqual` ignores undefined properties, so an undefined `warning` matches a result without
  // that key.
  expect(limitDecimals(typed, 1, 999.9)).toEqual({ text, warning })
})
