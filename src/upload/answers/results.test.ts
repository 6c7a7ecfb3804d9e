/*
 * Checks how replies of different shapes become one list of results, and how refusals, their
 * reasons and surplus results are told.
 */
import { expect, it } from 'vitest'
import { adaptUploadResult, extractUploadFailMsg, isFailItem, omitDuplicateResults } from './results'

const item = { code: '0' }

// Where both are given, success outweighs the code of the whole reply, as with '1' and true.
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

// For a single result it is the other way round: success counts only when the code is blank.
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

it('leaves each result its place when there are too many', () => {
  const refused = { code: '1', failMsg: '证件号不符' }
  // Nameless results aren't dropped as doubles; the fourth goes because its index 3 is beyond
  // three records.
  expect(omitDuplicateResults([item, item, refused, item], 3)).toEqual([item, item, refused])
  const named = [{ data: { id: '7' } }, { data: { id: '8' } }]
  expect(omitDuplicateResults([named[0]!, ...named], 2)).toEqual(named)
})
