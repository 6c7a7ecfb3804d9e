/*
 * Checks the masking of texts, records and errors, first for secrets alone and then for personal
 * data too. Texts are masked by pattern, and members of records by their key. Besides what is
 * hidden, the tests fix what must stay: harmless values, the input itself, and the identity of
 * objects in which nothing was masked.
 */
import { expect, it } from 'vitest'
import { maskPersonalData, maskSecrets } from './mask'

/**
 * Starts with 0123, which the test for errors searches for to detect a leak.
 */
const passwordDigest = '0123456789abcdef0123456789abcdef'
const loginInfo = JSON.stringify({ account: 'li', passwordMd5: passwordDigest, remember: true })

// The cases differ in how a value ends: at a plain quote, at an escaped one, at "&", or at the end
// of a text that was cut off. In SQL, the doubled quote in 'it''s' belongs to the value, and the
// placeholder "?" is no value to hide.
it.each([
  ['JSON', loginInfo, '{"account":"li","passwordMd5":"***","remember":true}'],
  [
    'JSON in JSON',
    JSON.stringify({ body: loginInfo, n: 1 }),
    JSON.stringify({ body: loginInfo.replace(passwordDigest, '***'), n: 1 }),
  ],
  [
    'SQL with JSON',
    `VALUES ('loginInfo', '${loginInfo}', 5)`,
    `VALUES ('loginInfo', '${loginInfo.replace(passwordDigest, '***')}', 5)`,
  ],
  [
    'SQL',
    `UPDATE t SET pwd = 'it''s', a = 'b' WHERE token=?`,
    `UPDATE t SET pwd = '***', a = 'b' WHERE token=?`,
  ],
  [
    'a URL',
    '/app?account=li&password=a%26b&accessToken=x&n=1',
    '/app?account=li&password=***&accessToken=***&n=1',
  ],
  ['a password with escaped quotes', String.raw`{"password":"a\"b\\","c":1}`, '{"password":"***","c":1}'],
  ['JSON that was cut off', `{"passwordMd5":"${passwordDigest.slice(0, 9)}`, '{"passwordMd5":"***'],
  ['JSON in JSON that was cut off', String.raw`{\"pwd\":\"abc`, String.raw`{\"pwd\":\"***`],
  ['a key that ends in “secret”', 'appsecret=abc&url=x', 'appsecret=***&url=x'],
  [
    'null and boolean values stay as they are',
    '{"token":null,"hasPwd":true}',
    '{"token":null,"hasPwd":true}',
  ],
  ['a text without a secret stays as it is', 'Unexpected token < in JSON', 'Unexpected token < in JSON'],
])('masks secrets in texts: %s', (_, text, maskedText) => {
  expect(maskSecrets(text)).toBe(maskedText)
})

it('masks secrets in a copy of the record', () => {
  const body = { account: 'li', list: [{ pwd: 'x' }, { name: 'a' }], note: loginInfo, token: '' }
  // A snapshot from before the call, to show that masking changes only its copy.
  const originalBody = structuredClone(body)
  const maskedBody = maskSecrets(body)
  expect(maskedBody).toEqual({
    account: 'li',
    list: [{ pwd: '***' }, { name: 'a' }],
    note: loginInfo.replace(passwordDigest, '***'),
    token: '',
  })
  expect(body).toEqual(originalBody)
  // `toBe` is intended: only the path to a masked value is copied, and other members are shared
  // with the input.
  expect(maskedBody.list[1]).toBe(body.list[1])
})

// The date and the error must also come back as the same objects, or the outer record would be
// copied.
it('returns the same object if it contains no secret', () => {
  const body = { a: [1, { b: 'x' }], at: new Date(), error: new Error('x') }
  expect(maskSecrets(body)).toBe(body)
})

it('masks secrets in errors and in circular records', () => {
  const error = Object.assign(new TypeError(`failed: ${loginInfo}`), { pwd: 'x' })
  const maskedError = maskSecrets(error)
  expect(maskedError).toBeInstanceOf(Error)
  // `pwd` comes last in the joined text, so `x$` matches only if its value wasn't masked.
  expect(`${maskedError.message}${maskedError.stack}${maskedError.pwd}`).not.toMatch(/0123|x$/)

  const circular: Record<string, unknown> = { pwd: 'x' }
  circular.self = circular
  // `self` is its own ancestor, so a marker replaces it and the recursion ends.
  expect(maskSecrets(circular)).toEqual({ pwd: '***', self: '[…]' })
})

// Digits are masked only as a whole run of 11, 15 or 18 characters, so the 19-digit number and the
// 13-digit time stay.
it.each([
  [
    '{"residentName":"王秀英","certNumId":"330106195203011234","n":1}',
    '{"residentName":"***","certNumId":"***","n":1}',
  ],
  ['档案 33010619520301123X 已存在，编号 1734567890123000001', '档案 *** 已存在，编号 1734567890123000001'],
  ['手机号13805710001已被使用，时间 1734567890123', '手机号***已被使用，时间 1734567890123'],
  [
    `Unexpected token 'x', ..."tName":"王秀英","a":"x"... is not valid JSON`,
    `Unexpected token 'x', ...*** is not valid JSON`,
  ],
  ['no such column: residentName', 'no such column: residentName'],
])('masks personal data in %s', (text, maskedText) => {
  expect(maskPersonalData(text)).toBe(maskedText)
  // The phone "1" is too short for the number pattern, so only its key can cause the masking.
  expect(maskPersonalData({ list: [{ headResidentName: '王秀英', phone: '1', page: text }] })).toEqual({
    list: [{ headResidentName: '***', phone: '***', page: maskedText }],
  })
})
