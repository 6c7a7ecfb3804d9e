/*
 * Checks that codes are converted by matching option texts, since the same code can mean different
 * things in two lists.
 */
import { expect, it } from 'vitest'
import { createOptions } from '@/dictionary/options/option'
import { getDicVal, translateCodes } from './codes'

const hypertensionSymptoms = createOptions('9 无症状', '1 头痛头晕', '4 呼吸困难', '10 其他')
const generalSymptoms = createOptions('1 无症状', '9 呼吸困难', '10 多饮', '25 其他')

// '4,10' stands for 呼吸困难 and 其他, which gives '9,25'. In '1,10', the second list lacks 头痛头晕, so
// only '25' remains.
it.each([
  ['9', '1'],
  ['4,10', '9,25'],
  ['1,10', '25'],
  ['1', ''],
  ['77', ''],
  ['', ''],
  [undefined, ''],
])('converts the codes %j to those of another list', (codes, expectedCodes) => {
  expect(translateCodes(codes, hypertensionSymptoms, generalSymptoms)).toBe(expectedCodes)
})

it('returns the option’s dictionary key, or else its value', () => {
  const options = [
    { text: '有', value: '2', dictKey: 'y' },
    { text: '无', value: '1', dictKey: '' },
  ]
  // An empty `dictKey` falls back to the value '1'.
  expect(['有', '无', '不详'].map((text) => getDicVal(options, text))).toEqual(['y', '1', ''])
})
