/*
 * Checks that the mMRC scale uses the server's grades as far as they are valid, and the default
 * scale if none remain.
 */
import { expect, it, vi } from 'vitest'
import { findScoreBand } from '@/forms/questions/questionnaire'
import { createMmrcScale } from './mmrc'

/**
 * Serves both as an answer option and as the interpretation of a score, since both have a score
 * and a description.
 */
const grade = { score: 2, description: '走得慢' }

it.each<[string, object, grades: number, meaning: string | undefined]>([
  [
    'the server’s grades',
    { question: { options: [grade] }, scoreInterpretation: { levels: [grade] } },
    1,
    '走得慢',
  ],
  [
    'only the valid ones of the server’s grades',
    { question: { options: [null, grade] }, scoreInterpretation: { levels: 'x' } },
    1,
    undefined,
  ],
  ['the default grades if the server sends none', { question: { options: [null] } }, 5, '平地行走受限'],
])('shows %s', (_, serverScale, gradeCount, expectedMeaning) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const scale = createMmrcScale({ mMRCDyspneaScale: serverScale })
  expect(scale.questions[0]!.options).toHaveLength(gradeCount)
  // Score 2 has no meaning in the second case, because invalid interpretations leave the bands
  // empty instead of bringing back the default ones.
  expect(findScoreBand(scale.bands, 2)?.text).toBe(expectedMeaning)
})
