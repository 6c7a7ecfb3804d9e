import { expect, it } from 'vitest'
import { adaptUploadResult, extractUploadFailMsg, isFailItem } from './results'

const item = { code: '0' }

it.each([
  [[item], { ok: true, msg: '', resultList: [item] }],
  [{ resultList: [item] }, { ok: true, msg: '', resultList: [item] }],
  [
    { code: 200, msg: '操作成功', data: { records: [item] } },
    { ok: true, msg: '操作成功', resultList: [item] },
  ],
  [
    { code: 500, msg: 'x', data: null },
    { ok: false, msg: 'x', resultList: [] },
  ],
  [
    { code: '1', success: true },
    { ok: true, msg: '', resultList: [] },
  ],
  [undefined, { ok: true, msg: '', resultList: [] }],
])('reads the reply %j', (reply, expected) => {
  expect(adaptUploadResult(reply)).toEqual(expected)
})

it.each([
  [{ code: 1 }, true],
  [{ code: '0', success: false }, false],
  [{ code: null, success: false }, true],
  [{}, false],
])('tells whether %j is a refusal', (result, failed) => {
  expect(isFailItem(result)).toBe(failed)
})

it('takes the reason that is nearest to the record', () => {
  expect(extractUploadFailMsg({ data: { failMsg: 'a' }, failMsg: 'b' })).toBe('a')
  expect(extractUploadFailMsg({ data: { failMsg: '' }, msg: 'c' })).toBe('c')
})
