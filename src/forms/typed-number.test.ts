/*
 * Checks which text parseTypedNumber leaves in the input, and in some tables also the warning. The
 * tables differ in the limits they pass, and the former text matters where the typed one holds two
 * numbers.
 */
import { expect, it } from 'vitest'
import { parseTypedNumber } from './typed-number'

const NUMBERS_ONLY_WARNING = '这里只能填数字'

it.each([
  ['1,75', '1,7', '1.75', undefined],
  ['３６。５', '３６。', '36.5', undefined],
  ['70..5', '70..', '70.5', undefined],
  ['12.', '12', '12.', undefined],
  ['6 .', '6 ', '6.', undefined],
  ['/', '88', '', undefined],
  ['7o', '7', '7', NUMBERS_ONLY_WARNING],
  ['o', '170', '', NUMBERS_ONLY_WARNING],
  ['36.5℃', '', '36.5', NUMBERS_ONLY_WARNING],
  // Two numbers are never joined to 12 or 12080.
  ['1-2', '', '', NUMBERS_ONLY_WARNING],
  ['10至', '10', '10至', NUMBERS_ONLY_WARNING],
  ['10 2', '10 ', '10 ', NUMBERS_ONLY_WARNING],
  ['120/80', '118', '118', NUMBERS_ONLY_WARNING],
  ['0871-65', '0871-654', '0871-65', NUMBERS_ONLY_WARNING],
])('parses %j, typed after %j, as %j', (typed, formerText, text, warning) => {
  // toEqual ignores undefined properties, so the rows without a warning also match a result that
  // has no such key.
  expect(parseTypedNumber(typed, formerText)).toEqual({ text, warning })
})

it.each([
  ['12.34', '12.3', '只能一位小数'],
  ['1.2.3', '1.2', '只能一位小数'],
  ['1-', '1-', NUMBERS_ONLY_WARNING],
  ['1000', '999.9', '最大999.9'],
  ['12a', '12', undefined],
  ['12.', '12.', undefined],
])('parses the amount of alcohol %j as %j', (typed, text, warning) => {
  expect(parseTypedNumber(typed, '', { decimals: 1, maximum: 999.9 })).toEqual({ text, warning })
})

// "1.4" becomes "14" only because the former text "1." ends with a separator after too few digits.
// "8.5" after an empty text is two numbers, so the former text stays.
it.each([
  ['1.', '1', '1.'],
  ['1.4', '1.', '14'],
  ['14.', '14', '14.'],
  ['8.5', '', ''],
])('parses the blood pressure %j, typed after %j, as %j', (typed, formerText, text) => {
  expect(parseTypedNumber(typed, formerText, { whole: true, leastDigits: 2 }).text).toBe(text)
})

it('removes separators, the country code and invisible characters from a phone number', () => {
  // In the last text, the full stop is at the end only once the invisible character is gone.
  const copied = ['\u202d13800138000\u202c', '+86 138 0013 8000', '13800138000。\u202c']
  for (const typed of ['138 0013 8000', '138-0013-8000', '１３８００１３８０００', ...copied])
    expect(parseTypedNumber(typed, '', { grouped: true })).toEqual({ text: '13800138000' })
})

// NFKC turns "1½" into "11⁄2" with a fraction slash, which isn't read as a fraction. It would give
// 5.5.
it.each([
  ['1/', '1/'],
  ['1/2', '0.5'],
  ['3／4', '0.75'],
  ['1½', ''],
])('parses %j tablets as %j', (typed, text) => {
  expect(parseTypedNumber(typed, '', { parted: true }).text).toBe(text)
})
