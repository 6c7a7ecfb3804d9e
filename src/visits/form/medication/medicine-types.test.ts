/*
 * Checks the list of drug types and the lookup of their names, first with the built-in types and
 * then with a downloaded dictionary. The tests switch between the two through the cached
 * `dictionaryMap`, which is emptied before each test. The last test needs no dictionary, as it
 * works on a single drug row.
 */
import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import type { DictionaryItem } from '@/config/types'
import { installTestPlatform } from '@/platform/testing'
import {
  createMedicineTypeFields,
  getMedicineType,
  getMedicineTypeName,
  getMedicineTypes,
} from './medicine-types'

const createNode = (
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

const storeTypes = (children: DictionaryItem[]) =>
  setCachedConfig('dictionaryMap', [{ code: 'app_medicine_type', children }])

beforeEach(() => {
  installTestPlatform()
  setCachedConfig('dictionaryMap', [])
})

it('returns the medicine types, grouped by disease', () => {
  expect(['11', '31', '99', ''].map(getMedicineTypeName)).toEqual(['高血压 / 钙拮抗剂', '结核病', '', ''])
  // The last group collects the three types without subtypes: 31, 41 and 51.
  expect(getMedicineTypes().map(({ title, types }) => [title, types.length])).toEqual([
    ['高血压', 10],
    ['糖尿病', 8],
    ['慢阻肺', 4],
    ['其他种类', 3],
  ])
})

// Nodes are stored out of order on both levels, so the sort numbers must apply to groups and to
// their subtypes.
it('lists the downloaded medicine types instead of the built-in ones, in the server’s order', () => {
  storeTypes([
    createNode('b', '外用', 2),
    createNode('a', '降压', 1, [createNode('a2', '二', 9), createNode('a1', '一', 3)]),
  ])
  expect(getMedicineTypes().flatMap(({ types }) => types.map(({ text }) => text))).toEqual([
    '一',
    '二',
    '外用',
  ])
  expect(getMedicineTypeName('a1')).toBe('降压 / 一')
  // An empty downloaded list still counts as a list of types, but names then come from the
  // built-in types.
  storeTypes([])
  expect(getMedicineTypes()).toEqual([])
  expect(getMedicineTypeName('11')).toBe('高血压 / 钙拮抗剂')
})

it('reads and clears the medicine type of a drug that was copied from another kind of visit', () => {
  const row = { hyptensMedicineType: '', medicationType: '11' }
  expect(getMedicineType(row, 'hyptensMedicineType')).toBe('11')
  // Clearing only the current key would leave "11" under `medicationType`, and the lookup skips
  // empty values and would find it again.
  const clearedRow = { ...row, ...createMedicineTypeFields(row, 'hyptensMedicineType', '') }
  expect(getMedicineType(clearedRow, 'hyptensMedicineType')).toBe('')
})
