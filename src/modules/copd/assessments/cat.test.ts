import { expect, it, vi } from 'vitest'
import { findBand, sumScores, sumScoresIfComplete } from '@/forms/questions/questionnaire'
import { createCatQuestionnaire } from './cat'

const usual = createCatQuestionnaire({})

it.each([
  [0, '轻微影响'],
  [10, '轻微影响'],
  [11, '中等影响'],
  [30, '严重影响'],
  [31, '极严重影响'],
  [41, undefined],
])('tells what a total of %i means', (total, description) => {
  expect(findBand(usual.bands, total)?.text).toBe(description)
})

it('adds answers as records hold them', () => {
  const record = { cat1: '1', cat2: 2, cat3: '', cat4: null, cat6: 0, cat7: '3' }
  expect(sumScores(usual.questions, record)).toBe(6)
  expect(sumScoresIfComplete(usual.questions, record)).toBeUndefined()
  expect(sumScoresIfComplete(usual.questions, { ...record, cat3: 0, cat4: '0', cat5: 5, cat8: 0 })).toBe(11)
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
  expect(createCatQuestionnaire(settings).questions).toHaveLength(asked)
})
