import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import type { DictionaryItem } from '@/config/types'
import { installTestPlatform } from '@/platform/testing'
import { getMedicineTypeName, getMedicineTypes, medicineTypeFields, medicineTypeOf } from './medicine-types'

const node = (
  dictKey: string,
  dictValue: string,
  sort: number,
  children?: DictionaryItem[],
): DictionaryItem => ({
  dictKey,
  dictValue,
  value: dictKey,
  text: dictValue,
  sort,
  ...(children && { children }),
})

const download = (children: DictionaryItem[]) =>
  setCachedConfig('dictionaryMap', [{ code: 'app_medicine_type', children }])

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('dictionaryMap', [])
})

it('names the types with their diseases', () => {
  expect(['11', '31', '99', ''].map(getMedicineTypeName)).toEqual(['高血压 / 钙拮抗剂', '结核病', '', ''])
  expect(getMedicineTypes().map(({ title, types }) => [title, types.length])).toEqual([
    ['高血压', 10],
    ['糖尿病', 8],
    ['慢阻肺', 4],
    ['其他种类', 3],
  ])
})

it('prefers the types that the server sends, in its order', () => {
  download([node('b', '外用', 2), node('a', '降压', 1, [node('a2', '二', 9), node('a1', '一', 3)])])
  expect(getMedicineTypes().flatMap(({ types }) => types.map(({ text }) => text))).toEqual([
    '一',
    '二',
    '外用',
  ])
  expect(getMedicineTypeName('a1')).toBe('降压 / 一')
  download([])
  expect(getMedicineTypes()).toEqual([])
  expect(getMedicineTypeName('11')).toBe('高血压 / 钙拮抗剂')
})

it('finds the type of a drug that comes from another kind of visit, and clears it there too', () => {
  const row = { hyptensMedicineType: '', medicationType: '11' }
  expect(medicineTypeOf(row, 'hyptensMedicineType')).toBe('11')
  const cleared = { ...row, ...medicineTypeFields(row, 'hyptensMedicineType', '') }
  expect(medicineTypeOf(cleared, 'hyptensMedicineType')).toBe('')
})
