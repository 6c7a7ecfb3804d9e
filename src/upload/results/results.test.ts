/*
 * Checks how differently shaped replies become one list of results, which of these count as
 * refusals, which reason is shown, and which repeated results are dropped.
 */
import { expect, it } from 'vitest'
import { adaptUploadResult, extractUploadFailMsg, isFailItem, omitDuplicateResults } from './results'

const acceptedResult = { code: '0' }

// If a reply has both fields, `success` overrules `code`, so code 1 with `success: true` is ok. A
// missing reply is also ok, with an empty list.
it.each([
  [[acceptedResult], { ok: true, msg: '', resultList: [acceptedResult] }],
  [{ resultList: [acceptedResult] }, { ok: true, msg: '', resultList: [acceptedResult] }],
  [
    { code: 200, msg: '操作成功', data: { records: [acceptedResult] } },
    { ok: true, msg: '操作成功', resultList: [acceptedResult] },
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
])('extracts the results from the reply %j', (reply, expected) => {
  expect(adaptUploadResult(reply)).toEqual(expected)
})

// Here a code overrules `success`, which counts only if the code is blank.
it.each([
  [{ code: 1 }, true],
  [{ code: '0', success: false }, false],
  [{ code: null, success: false }, true],
  [{}, false],
])('detects whether %j is a refusal', (result, isRefusal) => {
  expect(isFailItem(result)).toBe(isRefusal)
})

it('prefers the refusal reason in a result’s `data` to the one beside it', () => {
  expect(extractUploadFailMsg({ data: { failMsg: 'a' }, failMsg: 'b' })).toBe('a')
  expect(extractUploadFailMsg({ data: { failMsg: '' }, msg: 'c' })).toBe('c')
})

it('removes repeated results if there are more results than records', () => {
  const refusedResult = { code: '1', failMsg: '证件号不符' }
  // Results without record data aren't compared, so both accepted ones stay, and only the fourth,
  // beyond the three sent records, is dropped.
  expect(omitDuplicateResults([acceptedResult, acceptedResult, refusedResult, acceptedResult], 3)).toEqual([
    acceptedResult,
    acceptedResult,
    refusedResult,
  ])
  const identifiedResults = [{ data: { id: '7' } }, { data: { id: '8' } }]
  expect(omitDuplicateResults([identifiedResults[0]!, ...identifiedResults], 2)).toEqual(identifiedResults)
})
