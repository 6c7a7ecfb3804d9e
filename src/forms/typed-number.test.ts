import { expect, it } from 'vitest'
import { readTypedNumber } from './typed-number'

const LETTERS = '这里只能填数字'

it.each([
  ['1,75', '1,7', '1.75', undefined],
  ['３６。５', '３６。', '36.5', undefined],
  ['70..5', '70..', '70.5', undefined],
  ['12.', '12', '12.', undefined],
  ['6 .', '6 ', '6.', undefined],
  ['/', '88', '', undefined],
  ['7o', '7', '7', LETTERS],
  ['o', '170', '', LETTERS],
  ['36.5℃', '', '36.5', LETTERS],
  // Not 12, and not 120 over 80 in one box.
  ['1-2', '', '', LETTERS],
  ['10至', '10', '10至', LETTERS],
  ['10 2', '10 ', '10 ', LETTERS],
  ['120/80', '118', '118', LETTERS],
  ['0871-65', '0871-654', '0871-65', LETTERS],
])('takes %j, typed after %j, for %j', (typed, before, text, warning) => {
  expect(readTypedNumber(typed, before)).toEqual({ text, warning })
})

it.each([
  ['12.34', '12.3', '只能一位小数'],
  ['1.2.3', '1.2', '只能一位小数'],
  ['1-', '1-', LETTERS],
  ['1000', '999.9', '最大999.9'],
  ['12a', '12', undefined],
  ['12.', '12.', undefined],
])('keeps of %j what an amount of alcohol can be', (typed, text, warning) => {
  expect(readTypedNumber(typed, '', { decimals: 1, maximum: 999.9 })).toEqual({ text, warning })
})

it.each([
  ['1.', '1', '1.'],
  ['1.4', '1.', '14'],
  ['14.', '14', '14.'],
  ['8.5', '', ''],
])('takes %j, typed after %j, for the %j of a pressure', (typed, before, text) => {
  expect(readTypedNumber(typed, before, { whole: true, leastDigits: 2 }).text).toBe(text)
})

it('puts the groups of a telephone number together', () => {
  const copied = ['\u202d13800138000\u202c', '+86 138 0013 8000', '13800138000。\u202c']
  for (const typed of ['138 0013 8000', '138-0013-8000', '１３８００１３８０００', ...copied])
    expect(readTypedNumber(typed, '', { grouped: true })).toEqual({ text: '13800138000' })
})

it.each([
  ['1/', '1/'],
  ['1/2', '0.5'],
  ['3／4', '0.75'],
  ['1½', ''],
])('takes %j of a tablet for %j', (typed, text) => {
  expect(readTypedNumber(typed, '', { parted: true }).text).toBe(text)
})
