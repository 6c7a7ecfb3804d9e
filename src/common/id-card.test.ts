/*
 * Checks which ID numbers are accepted, what is read from them, and how typed ones are cleaned.
 * The clock is fixed before each test, because the age and the limits for birth dates depend on
 * the current day. Numbers built by `addCheckCharacter` have correct parity, so a rejected one
 * fails because of its province or birth date.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { cleanTypedIdNumber, getAnalysisIdCard, validIdCard } from './id-card'

// `Date` counts months from 0, so this is noon on 10 May 2026, local time.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 4, 10, 12) }))
afterEach(() => void vi.useRealTimers())

/**
 * Tries each candidate instead of using the lookup table in `id-card.ts`, so an error in that
 * table can't hide here.
 */
function addCheckCharacter(digits: string): string {
  const checkCharacter = [...'0123456789X'].find((last) => {
    const values = [...digits, last].map((c) => (c === 'X' ? 10 : Number(c)))
    // The weights are powers of 2, which modulo 11 equal `DIGIT_WEIGHTS`: the first is 2 ** 17,
    // with remainder 7. The last weight is 1, so exactly one candidate gives remainder 1.
    return values.reduce((sum, value, i) => sum + value * 2 ** (17 - i), 0) % 11 === 1
  })
  return digits + checkCharacter
}

it.each([
  ['a man', addCheckCharacter('11010519600510001'), true],
  ['a small x', '11010519491231002x', true],
  ['a wrong check character', '110105194912310021', false],
  ['an unknown province', addCheckCharacter('99010519600510001'), false],
  ['29 February of a leap year', addCheckCharacter('11010520000229001'), true],
  ['29 February of another year', addCheckCharacter('11010519990229001'), false],
  ['month 13', addCheckCharacter('11010519991301001'), false],
  ['born today', addCheckCharacter('11010520260510001'), true],
  ['born tomorrow', addCheckCharacter('11010520260511001'), false],
  ['a hundred years old', addCheckCharacter('11010519260101001'), true],
  ['older than a hundred years', addCheckCharacter('11010519251231001'), false],
  ['seventeen digits', '11010519491231002', false],
  ['a number', 11010519, false],
  ['nothing', undefined, false],
])('validates an ID number: %s', (_, idCard, isValid) => {
  expect(validIdCard(idCard)).toBe(isValid)
  expect(getAnalysisIdCard(idCard) !== '').toBe(isValid)
})

// Today is 10 May 2026: a birthday on 0510 already counts (2026 - 1960 = 66), one on 0511 doesn't
// yet (65).
it.each([
  ['0509', 66],
  ['0510', 66],
  ['0511', 65],
  ['1201', 65],
])('calculates the age for a birthday on %s', (birthday, age) => {
  expect(getAnalysisIdCard(addCheckCharacter(`1101051960${birthday}002`), 'age')).toBe(age)
})

it('reads birth date, sex and age from an ID number', () => {
  expect(getAnalysisIdCard(addCheckCharacter('11010519600510001'), 'info')).toEqual({
    birthDate: '1960-05-10',
    sex: '1',
    age: 66,
  })
  expect(getAnalysisIdCard(addCheckCharacter('11010519600510002'), 'sex')).toBe('2')
})

// The last text isn't a number after cleaning, so even its space must survive.
it.each([
  ['439921 19640319 480x', '43992119640319480x'],
  ['４３９９２１１９６４０３１９４８０４', '439921196403194804'],
  ['\u202d439921196403194804\u202c', '439921196403194804'],
  ['买买提 1', '买买提 1'],
])('cleans the typed text %j to %j', (typed, cleanedText) => {
  expect(cleanTypedIdNumber(typed)).toBe(cleanedText)
})
