import { expect, it } from 'vitest'
import { createOptions } from '@/dictionary/options/option'
import { getDicVal, translateCodes } from './codes'

const hypertension = createOptions('9 无症状', '1 头痛头晕', '4 呼吸困难', '10 其他')
const general = createOptions('1 无症状', '9 呼吸困难', '10 多饮', '25 其他')

it.each([
  ['9', '1'],
  ['4,10', '9,25'],
  ['1,10', '25'],
  ['1', ''],
  ['77', ''],
  ['', ''],
  [undefined, ''],
])('converts the codes %j to those of another list', (codes, translated) => {
  expect(translateCodes(codes, hypertension, general)).toBe(translated)
})

it('returns the option’s dictionary key, or else its value', () => {
  const list = [
    { text: '有', value: '2', dictKey: 'y' },
    { text: '无', value: '1', dictKey: '' },
  ]
  expect(['有', '无', '不详'].map((text) => getDicVal(list, text))).toEqual(['y', '1', ''])
})
