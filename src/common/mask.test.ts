import { expect, it } from 'vitest'
import { maskPersonalData, maskSecrets } from './mask'

const digest = '0123456789abcdef0123456789abcdef'
const info = JSON.stringify({ account: 'li', passwordMd5: digest, remember: true })

it.each([
  ['JSON', info, '{"account":"li","passwordMd5":"***","remember":true}'],
  [
    'JSON in JSON',
    JSON.stringify({ body: info, n: 1 }),
    JSON.stringify({ body: info.replace(digest, '***'), n: 1 }),
  ],
  [
    'SQL with JSON',
    `VALUES ('loginInfo', '${info}', 5)`,
    `VALUES ('loginInfo', '${info.replace(digest, '***')}', 5)`,
  ],
  [
    'SQL',
    `UPDATE t SET pwd = 'it''s', a = 'b' WHERE token=?`,
    `UPDATE t SET pwd = '***', a = 'b' WHERE token=?`,
  ],
  [
    'an address',
    '/app?account=li&password=a%26b&accessToken=x&n=1',
    '/app?account=li&password=***&accessToken=***&n=1',
  ],
  ['quotes inside', String.raw`{"password":"a\"b\\","c":1}`, '{"password":"***","c":1}'],
  ['a text cut off', `{"passwordMd5":"${digest.slice(0, 9)}`, '{"passwordMd5":"***'],
  ['a JSON text cut off', String.raw`{\"pwd\":\"abc`, String.raw`{\"pwd\":\"***`],
  ['a secret', 'appsecret=abc&url=x', 'appsecret=***&url=x'],
  ['no value', '{"token":null,"hasPwd":true}', '{"token":null,"hasPwd":true}'],
  ['other words', 'Unexpected token < in JSON', 'Unexpected token < in JSON'],
])('hides secrets in texts: %s', (_, text, shown) => {
  expect(maskSecrets(text)).toBe(shown)
})

it('hides secrets in records without changing them', () => {
  const body = { account: 'li', list: [{ pwd: 'x' }, { name: 'a' }], note: info, token: '' }
  const before = structuredClone(body)
  const shown = maskSecrets(body)
  expect(shown).toEqual({
    account: 'li',
    list: [{ pwd: '***' }, { name: 'a' }],
    note: info.replace(digest, '***'),
    token: '',
  })
  expect(body).toEqual(before)
  expect(shown.list[1]).toBe(body.list[1])
})

it('gives back the same value when there is nothing to hide', () => {
  const body = { a: [1, { b: 'x' }], at: new Date(), error: new Error('x') }
  expect(maskSecrets(body)).toBe(body)
})

it('hides secrets in errors, and ends on a record that contains itself', () => {
  const error = Object.assign(new TypeError(`failed: ${info}`), { pwd: 'x' })
  const shown = maskSecrets(error)
  expect(shown).toBeInstanceOf(Error)
  expect(`${shown.message}${shown.stack}${shown.pwd}`).not.toMatch(/0123|x$/)

  const loop: Record<string, unknown> = { pwd: 'x' }
  loop.self = loop
  expect(maskSecrets(loop)).toEqual({ pwd: '***', self: '[…]' })
})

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
])('names nobody in %s', (text, shown) => {
  expect(maskPersonalData(text)).toBe(shown)
  expect(maskPersonalData({ list: [{ headResidentName: '王秀英', phone: '1', page: text }] })).toEqual({
    list: [{ headResidentName: '***', phone: '***', page: shown }],
  })
})
