import { expect, it, vi } from 'vitest'
import { findBand } from '@/forms/questions/questionnaire'
import { createMmrcScale } from './mmrc'

const grade = { score: 2, description: '走得慢' }

it.each<[string, object, grades: number, meaning: string | undefined]>([
  ['the server’s', { question: { options: [grade] }, scoreInterpretation: { levels: [grade] } }, 1, '走得慢'],
  [
    'what is sound of it',
    { question: { options: [null, grade] }, scoreInterpretation: { levels: 'x' } },
    1,
    undefined,
  ],
  ['the usual ones without any', { question: { options: [null] } }, 5, '平地行走受限'],
])('offers grades: %s', (_, sent, grades, meaning) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const scale = createMmrcScale({ mMRCDyspneaScale: sent })
  expect(scale.questions[0]!.options).toHaveLength(grades)
  expect(findBand(scale.bands, 2)?.text).toBe(meaning)
})
