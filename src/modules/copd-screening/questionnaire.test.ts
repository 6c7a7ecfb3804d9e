/*
 * Checks how ages and body measurements turn into answers, how answers add up to a recommendation,
 * and which questionnaire the settings lead to. The expected scores are those of the default
 * questions, so changing a default score or limit means changing the cases here too.
 */
import { expect, it, vi } from 'vitest'
import type { SetOptions } from '@/config/types'
import { findUnansweredQuestions } from '@/forms/questions/questionnaire'
import {
  createEmptyBodyMassValues,
  createScreeningQuestionnaire,
  getAgeAnswer,
  getBodyMassAnswer,
  getTotalScore,
  needsExamination,
} from './questionnaire'

// The ages lie on both sides of a limit: 39 is below the first group and clears the answer, while
// 69 and 70 fall into neighbouring groups.
it.each([
  ['' as const, undefined],
  [39, ''],
  [40, '0'],
  [69, '8'],
  [70, '11'],
])('selects the age group for the age "%s"', (age, question1) => {
  // toEqual treats an undefined property like a missing one, so the empty object for an unknown
  // age matches too.
  expect(getAgeAnswer(age)).toEqual({ question1 })
})

// 49.1 / 1.7² is 16.99, which rounds to 17.0 and scores 7. An empty weight or a height of 0 gives
// no values at all.
it.each([
  ['170', '49.1', { bmi: '17.0', question3: '7' }],
  // The exact index is 23.96, but the rounded one counts.
  [170, 69.25, { bmi: '24.0', question3: '1' }],
  ['160', '71.7', { bmi: '28.0', question3: '0' }],
  ['160', '', {}],
  ['0', '60', {}],
])('selects the range of the body mass index for %s cm and "%s" kg', (height, weight, expected) => {
  expect(getBodyMassAnswer({ height, weight })).toEqual(expected)
})

it.each([
  ['calculated values', { bmi: '2.1', question3: '7' }, { bmi: '', question3: '' }],
  ['no values that the doctor has changed', { bmi: '22.9', question3: 4 }, {}],
])('clears %s when the weight changes', (_, record, expected) => {
  // 6 kg at 170 cm gives the index 2.1 and the answer 7. Only the first record still holds these,
  // so only its values are cleared.
  expect(createEmptyBodyMassValues(record, { height: '170', weight: '6' })).toEqual(expected)
})

it('recommends an examination from 16 points, and finds unanswered questions', () => {
  const defaultQuestionnaire = createScreeningQuestionnaire({})
  // 11 + 5 + 0 makes 16. The 9 of question8 doesn't count, because it isn't among the default
  // questions. A 0 is an answer, but an empty text isn't.
  const record = { question1: '11', question4: 5, question5: 0, question6: '', question8: 9 }
  expect(getTotalScore(record)).toBe(16)
  expect([15, 16].map((total) => needsExamination(defaultQuestionnaire, total))).toEqual([false, true])
  expect(findUnansweredQuestions(defaultQuestionnaire.questions, record).map(({ number }) => number)).toEqual(
    [2, 3, 6, 7],
  )
})

/**
 * The third question has no options, so it has to receive the default ones for the body mass
 * index.
 */
const serverQuestionnaire = {
  questions: [1, 2, 3].map((id) => ({
    id,
    title: `问题${id}`,
    options: id < 3 ? [{ text: '是', score: 1 }] : [],
  })),
}

it.each<[string, SetOptions, title: string, threshold: number | undefined]>([
  [
    'the questionnaire from the settings',
    { copdScreeningQuestionnaire: serverQuestionnaire },
    '问题1',
    undefined,
  ],
  [
    'the questionnaire from the settings’ list of options',
    {
      appOptionConfig: [{ key: 'copdScreeningQuestionnaire', value: serverQuestionnaire }],
    } as unknown as SetOptions,
    '问题1',
    undefined,
  ],
  [
    'the default questionnaire if the one from the settings has no questions',
    { copdScreeningQuestionnaire: { pageTitle: '问卷' } },
    '您的年龄？',
    16,
  ],
])('creates %s', (_, settings, title, threshold) => {
  // The last case logs a warning when it falls back to the default questionnaire.
  vi.spyOn(console, 'warn').mockReturnValue()
  const questionnaire = createScreeningQuestionnaire(settings)
  expect(questionnaire.questions[0]!.title).toBe(title)
  expect(questionnaire.bands[0]?.from).toBe(threshold)
  expect(questionnaire.questions[2]!.options.map(({ score }) => score)).toEqual([7, 4, 1, 0])
  // 38 is the highest total of the default questions. Even that recommends nothing when the server
  // sends no threshold.
  expect(needsExamination(questionnaire, 38)).toBe(threshold !== undefined)
  vi.restoreAllMocks()
})
