/*
 * Tests how downloaded dictionaries change the shared `partten` object. The tests store
 * dictionaries in the config cache, call `setDictionaryMap` and then read the lists. Because
 * `partten` is shared by all tests, its built-in lists are put back before each one.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import type { Dictionary, DictionaryItem } from '@/config/types'
import { installTestPlatform } from '@/platform/testing'
import { copyOptions, type OptionListName, partten } from './index'
import { setDictionaryMap } from './mapping'
import { getPopulationTags } from './population-tags'

const createItem = (value: string, text: string, remark?: string): DictionaryItem => ({
  value,
  text,
  dictKey: value,
  dictValue: text,
  remark,
})

function applyDictionaries(...dictionaries: Dictionary[]): void {
  setCachedConfig('dictionaryMap', dictionaries)
  setDictionaryMap()
}

/**
 * A shallow copy is enough as long as lists are replaced as a whole and not changed in place.
 */
const builtInTables = { ...partten }

beforeEach(() => {
  installTestPlatform()
  Object.assign(partten, builtInTables)
})

/**
 * Both dictionaries fill `oldMenStatus`, so the two cases with them show that the stored order
 * decides.
 */
const cognitionDictionary = { code: 'elder_cognitive', children: [createItem('a', '认知')] }
const emotionDictionary = { code: 'emotional_state', children: [createItem('b', '情感')] }
const noAndYes = [createItem('2', '否'), createItem('1', '是')]

it.each<[string, Dictionary[], OptionListName, string[]]>([
  ['replaces a list', [{ code: 'sex', children: [createItem('9', '不详')] }], 'sfSexList', ['9']],
  [
    'applies the later of two dictionaries for one list',
    [cognitionDictionary, emotionDictionary],
    'oldMenStatus',
    ['b'],
  ],
  [
    'applies the later of two dictionaries for one list, in the other order',
    [emotionDictionary, cognitionDictionary],
    'oldMenStatus',
    ['a'],
  ],
  [
    'replaces both lists of a dictionary',
    [{ code: 'gyn_magland', children: noAndYes }],
    'gynMagland',
    ['2', '1'],
  ],
  ['reverses the order of some lists', [{ code: 'yes_no', children: noAndYes }], 'isOrNot1', ['1', '2']],
  ['ignores a dictionary code in upper case', [{ code: 'Treat', children: [] }], 'treatList', ['1', '2']],
])('%s', (_, dictionaries, list, codes) => {
  applyDictionaries(...dictionaries)
  // Applies the same dictionaries a second time. The result must stay the same, above all for the
  // reversed list, which a second reversal would turn back.
  setDictionaryMap()
  expect(partten[list].map(({ value }) => value)).toEqual(codes)
})

it('takes names and badges of population classes from the server, except the badges of chronic diseases', () => {
  const children = [
    createItem('02', '老年人'),
    createItem('05', '高血压患者', '老'),
    createItem('09', '残疾人', '残'),
  ]
  applyDictionaries({ code: 'spec_pop_class', children })
  expect(partten.spopClassList).toEqual(children)
  // Names come from the server's list alone, so classes that it doesn't contain disappear from the
  // map.
  expect(partten.spopClassMap).toEqual({ '02': '老年人', '05': '高血压患者', '09': '残疾人' })
  // Class 05 keeps its built-in badge although the server sends another one, and 09 gains the
  // server's. The badges of 06 and 15 stay, although the server's list lacks both classes.
  expect(partten.spopClassIcons).toEqual({ '05': '高', '06': '糖', '09': '残', '15': '阻' })
  // Codes are matched despite spaces and a different number of leading zeros: "5" finds 05 and
  // "015" finds 15. Class 7 has no badge and the text after the last comma is empty, so neither
  // adds a tag.
  expect(getPopulationTags('5, 06,015,7,')).toEqual(['高', '糖', '阻'])
})

it('keeps the options of an open form when new dictionaries are applied', () => {
  const openFormOptions = copyOptions('sfTypeList')
  // Compares with a separate deep copy, since a change in place would otherwise alter both sides
  // of the comparison.
  const originalOptions = structuredClone(openFormOptions)
  applyDictionaries({ code: 'followup_meth', children: [createItem('7', '视频')] })
  expect(openFormOptions).toEqual(originalOptions)
  expect(copyOptions('sfTypeList')).toMatchObject([{ value: '7', text: '视频' }])
})

it('skips an invalid dictionary and applies the next one', () => {
  const consoleWarn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Parsing JSON gets these invalid entries past the type check. The `null` causes the single
  // warning, while the dictionary without `children` is still applied and empties its list.
  setCachedConfig('dictionaryMap', JSON.parse('[null, {"code":"sex"}]'))
  setDictionaryMap()
  expect(partten.sfSexList).toEqual([])
  expect(consoleWarn).toHaveBeenCalledOnce()
})
