/*
 * Checks how dosages and units are read from free text, and how foods get from the catalogue's
 * tables into groups by disease. The parsing tests need only the built-in unit list, while the
 * others fill tables and query them through `getDietaryConfig`. Each test creates the tables it
 * needs, so that a missing table can be tested too.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, initTable, openDatabase } from '@/database/connection'
import { partten } from '@/dictionary'
import { installTestPlatform } from '@/platform/testing'
import { getDietaryConfig, mapUnit, parseDosage } from './catalogue'

const { unitList, dietaryConfig } = partten

/**
 * Builds the markup that `findValueAfterLabel` expects: a bold label in one paragraph and its
 * value in the next.
 */
const createDescription = (fields: Record<string, string>) =>
  Object.entries(fields)
    .map(([label, value]) => `<p><strong>${label}</strong></p><p>${value}</p>`)
    .join('')

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
})

// The empty name needs its early return, because every unit's text includes an empty text.
it.each([
  ['克', '4'],
  ['g', '4'],
  ['毫克', '7'],
  ['ml', '6'],
  ['碗', ''],
  ['', ''],
])('finds the code of the unit %j', (name, code) => {
  expect(mapUnit(name, unitList)).toBe(code)
})

// A rejected dosage has no amount but still gets code 4, that of the default unit 克. "10克(一包)" is
// rejected because the remark contains a numeral, whereas "开水冲泡" contains none.
it.each([
  ['10克/次', '10', '4'],
  ['每次 15ml', '15', '6'],
  ['一次2包，开水冲泡', '2', '5'],
  ['每包10克，一次2包', '', '4'],
  ['每日2次，每次10克', '', '4'],
  ['每日10克，分两次', '', '4'],
  ['10克(一包)', '', '4'],
  ['10-15克', '', '4'],
  ['1/2片', '', '4'],
  ['2次', '', '4'],
])('parses the dosage "%s" only if the amount is unambiguous', (dosage, amount, unit) => {
  expect(parseDosage(dosage, unitList)).toEqual({ amount, unit })
})

it('uses the built-in recommendations if the catalogue is incomplete', async () => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  // The tables don't exist yet, so the query fails and the warning is silenced. Later the query
  // succeeds, but finds nothing because the category has no disease.
  expect(await getDietaryConfig(unitList)).toBe(dietaryConfig)
  await initTable('tcm_product')
  await initTable('tcm_category')
  await addModel('tcm_category', { id: 1 })
  await addModel('tcm_product', { id: 1, cate_id: 1, store_name: '山药' })
  expect(await getDietaryConfig(unitList)).toBe(dietaryConfig)
})

it('reads the foods from their HTML descriptions', async () => {
  await initTable('tcm_product')
  await initTable('tcm_category')
  await addModel('tcm_category', [
    { id: 1, diseaseType: '高血压' },
    { id: 2, diseaseType: '痛风' },
  ])
  // In order: a complete description, an amount without a unit, an unknown unit, no amount, and no
  // description. Without a disease name, the whole text becomes the description, as in "剂量 各5".
  const descriptions = [
    createDescription({ 疾病名称: '<b>肝阳</b>上亢', 次数: '每周两次', 剂量: '一次10.5毫克' }),
    createDescription({ 剂量: '各5' }),
    createDescription({ 剂量: '2碗' }),
    createDescription({ 剂量: '适量' }),
    null,
  ]
  await addModel(
    'tcm_product',
    descriptions.map((description, i) => ({
      id: i + 1,
      cate_id: i < 4 ? 1 : 2,
      store_name: `食物${i + 1}`,
      description,
    })),
  )
  const config = await getDietaryConfig(unitList)
  expect(config.map(({ value, text }) => [value, text])).toEqual([
    ['高血压', '高血压'],
    ['痛风', '痛风'],
  ])
  expect(
    config.flatMap(({ foods }) =>
      foods.map(({ id, frequency, amount, unit, description }) => [id, frequency, amount, unit, description]),
    ),
  ).toEqual([
    [1, '每周两次', '10.5', '7', '肝阳上亢'],
    [2, '每日', '5', '4', '剂量 各5'],
    [3, '每日', '2', '', '剂量 2碗'],
    [4, '每日', '', '4', '剂量 适量'],
    [5, '每日', '', '4', ''],
  ])
})
