import { expect, it, vi } from 'vitest'
import { catQuestionnaire, catTotal, impactLevel, toAnswer } from './cat'

const usual = catQuestionnaire({})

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
  expect(catTotal(['1', 2, '', null, undefined, 0, '3'].map(toAnswer))).toBe(6)
})

const question = (score: unknown) => ({
  id: 1,
  leftDescription: '从不',
  rightDescription: '总是',
  scoreOptions: [{ score, description: '无' }],
})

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
