/*
 * Checks the CAT score and the comparison of lung function tests as plain functions, without
 * opening a form. Blank answers, unusable questionnaires from the server and values at the exact
 * limits are the main cases.
 */
import { expect, it, vi } from 'vitest'
import type { FormRecord } from '@/forms/types'
import { catQuestionnaire, catTotal, impactLevel, toAnswer } from './cat'
import { bronchodilation, lungFunctionValues } from './lung-function'

/**
 * Empty settings give the questionnaire that serves as the fallback in the tests below.
 */
const usual = catQuestionnaire({})

// The totals sit on both sides of the limits: 10 and 11, 30 and 31. A total of 41 belongs to no
// level.
it.each([
  [0, '轻微影响'],
  [10, '轻微影响'],
  [11, '中等影响'],
  [30, '严重影响'],
  [31, '极严重影响'],
  [41, undefined],
])('tells what a total of %i means', (total, description) => {
  expect(impactLevel(usual, total)?.description).toBe(description)
})

it('adds answers as records hold them', () => {
  // Texts and numbers add up alike, and blanks count as nothing: 1 + 2 + 0 + 3 = 6.
  expect(catTotal(['1', 2, '', null, undefined, 0, '3'].map(toAnswer))).toBe(6)
})

const question = (score: unknown) => ({
  id: 1,
  leftDescription: '从不',
  rightDescription: '总是',
  scoreOptions: [{ score, description: '无' }],
})

// One unusable question rejects everything that was sent, so the eight usual questions appear. The
// score '0' is rejected because it is a text.
it.each<[string, unknown, number]>([
  ['one question', { questions: [question(0)] }, 1],
  ['a score that is no number', { questions: [question('0')] }, 8],
  ['a question without an end', { questions: [{ ...question(0), rightDescription: '' }] }, 8],
  ['no questions', {}, 8],
])('asks the usual questions when the server sends nothing usable: %s', (_, sent, asked) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const settings = { catAssessmentQuestionnaire: sent as object }
  expect(catQuestionnaire(settings).questions).toHaveLength(asked)
})

const NOTHING = {
  fev1: null,
  fvc: null,
  fev1Fvc: null,
  fev1FvcPercent: null,
  fev1Percent: null,
  pefPercent: null,
}

it('keeps the tests before and after the drug apart, and compares them', () => {
  const before = lungFunctionValues({ ...NOTHING, fev1: 1.3, fvc: 2.4, fev1Fvc: 0.5417 }, {}, false)
  expect(before).toEqual({ fev1: 1.3, fvc1: 2.4, fev1Fvc: 54 })
  // FEV1 rises from 1.3 to 1.52, which is 0.22 L or about 17 %, so the result is '1'.
  const after = lungFunctionValues({ ...NOTHING, fev1: 1.52, fev1Percent: 85 }, before, true)
  expect(after).toEqual({ szhFev1: 1.52, szhFev1Yjz: 85, zqgjg: '1' })
  // Against 1.4 the rise to 1.52 is only 0.12 L, so the result turns to '2'.
  const again = lungFunctionValues({ ...NOTHING, fev1: 1.4 }, { ...before, ...after }, false)
  expect(again).toEqual({ fev1: 1.4, zqgjg: '2' })
  expect(lungFunctionValues(NOTHING, before, false)).toEqual({})
})

it.each<[FormRecord, string | undefined]>([
  [{ fev1: '1.0', szhFev1: '1.2' }, '1'],
  [{ fev1: 2.5, szhFev1: 2.8 }, '1'],
  [{ fev1: 2, szhFev1: 2.2 }, '2'],
  [{ fev1: 1, szhFev1: 1.19 }, '2'],
  [{ fev1: '不适用', szhFev1: 1.2 }, undefined],
  [{ fev1: '', szhFev1: 1.2 }, undefined],
])('judges the drug by %j', (form, result) => {
  expect(bronchodilation(form)).toBe(result)
})
