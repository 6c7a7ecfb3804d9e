/*
 * Checks the limits of the default CAT score bands, the two ways of adding up answers, and when
 * the server's questions are replaced by the default ones.
 */
import { expect, it, vi } from 'vitest'
import { findScoreBand, sumScores, sumScoresIfComplete } from '@/forms/questions/questionnaire'
import { createCatQuestionnaire } from './cat'

const defaultQuestionnaire = createCatQuestionnaire({})

// Both ends of a band belong to it, so 10 and 11 get different descriptions. 41 is above the
// highest possible total of 40.
it.each([
  [0, '轻微影响'],
  [10, '轻微影响'],
  [11, '中等影响'],
  [30, '严重影响'],
  [31, '极严重影响'],
  [41, undefined],
])('describes a total score of %i', (total, description) => {
  expect(findScoreBand(defaultQuestionnaire.bands, total)?.text).toBe(description)
})

it('adds up numeric and text answers, and returns no total until all questions are answered', () => {
  // 1 + 2 + 0 + 3 makes 6, with cat5 and cat8 missing altogether. Filling the gaps with 0, 0, 5
  // and 0 completes the record and makes 11.
  const record = { cat1: '1', cat2: 2, cat3: '', cat4: null, cat6: 0, cat7: '3' }
  expect(sumScores(defaultQuestionnaire.questions, record)).toBe(6)
  expect(sumScoresIfComplete(defaultQuestionnaire.questions, record)).toBeUndefined()
  expect(
    sumScoresIfComplete(defaultQuestionnaire.questions, { ...record, cat3: 0, cat4: '0', cat5: 5, cat8: 0 }),
  ).toBe(11)
})

/**
 * The score is of unknown type so that a case can pass an invalid one.
 */
const createServerQuestion = (score: unknown) => ({
  id: 1,
  leftDescription: '从不',
  rightDescription: '总是',
  scoreOptions: [{ score, description: '无' }],
})

// A count of 8 means the default questions. The first case has one question with one score, and is
// still accepted because wrong counts are only logged.
it.each<[string, unknown, number]>([
  ['one valid question', { questions: [createServerQuestion(0)] }, 1],
  ['a score that isn’t a number', { questions: [createServerQuestion('0')] }, 8],
  ['a missing description', { questions: [{ ...createServerQuestion(0), rightDescription: '' }] }, 8],
  ['no questions', {}, 8],
])(
  'uses the server’s questions only if all of them are valid: %s',
  (_, serverQuestionnaire, questionCount) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const settings = { catAssessmentQuestionnaire: serverQuestionnaire as object }
    expect(createCatQuestionnaire(settings).questions).toHaveLength(questionCount)
  },
)
