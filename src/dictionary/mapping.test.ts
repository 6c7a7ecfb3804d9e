import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import type { Dictionary, DictionaryItem } from '@/config/types'
import { installTestPlatform } from '@/platform/testing'
import { copyOptions, type OptionListName, partten } from './index'
import { setDictionaryMap } from './mapping'
import { getPopulationTags } from './population-tags'

const item = (value: string, text: string, remark?: string): DictionaryItem => ({
  value,
  text,
  dictKey: value,
  dictValue: text,
  remark,
})

function download(...dictionaries: Dictionary[]): void {
  setCachedConfig('dictionaryMap', dictionaries)
  setDictionaryMap()
}

const builtIn = { ...partten }

beforeEach(() => {
  installTestPlatform()
  Object.assign(partten, builtIn)
})

const cognition = { code: 'elder_cognitive', children: [item('a', '认知')] }
const emotion = { code: 'emotional_state', children: [item('b', '情感')] }
const twoItems = [item('2', '否'), item('1', '是')]

it.each<[string, Dictionary[], OptionListName, string[]]>([
  ['replaces a list', [{ code: 'sex', children: [item('9', '不详')] }], 'sfSexList', ['9']],
  ['lets the later of two codes win', [cognition, emotion], 'oldMenStatus', ['b']],
  ['lets the later of two codes win, the other way round', [emotion, cognition], 'oldMenStatus', ['a']],
  [
    'fills the second list of a code',
    [{ code: 'gyn_magland', children: twoItems }],
    'gynMagland',
    ['2', '1'],
  ],
  ['turns some lists round', [{ code: 'yes_no', children: twoItems }], 'isOrNot1', ['1', '2']],
  [
    'leaves lists alone whose code is spelled differently',
    [{ code: 'Treat', children: [] }],
    'treatList',
    ['1', '2'],
  ],
])('%s', (_, dictionaries, list, codes) => {
  download(...dictionaries)
  setDictionaryMap()
  expect(partten[list].map(({ value }) => value)).toEqual(codes)
})

it('names and badges the population classes, the chronic diseases always with their own badge', () => {
  const children = [item('02', '老年人'), item('05', '高血压患者', '老'), item('09', '残疾人', '残')]
  download({ code: 'spec_pop_class', children })
  expect(partten.spopClassList).toEqual(children)
  expect(partten.spopClassMap).toEqual({ '02': '老年人', '05': '高血压患者', '09': '残疾人' })
  expect(partten.spopClassIcons).toEqual({ '05': '高', '06': '糖', '09': '残', '15': '阻' })
  expect(getPopulationTags('5, 06,015,7,')).toEqual(['高', '糖', '阻'])
})

it('leaves an open form with the choices it copied', () => {
  const open = copyOptions('sfTypeList')
  const before = structuredClone(open)
  download({ code: 'followup_meth', children: [item('7', '视频')] })
  expect(open).toEqual(before)
  expect(copyOptions('sfTypeList')).toMatchObject([{ value: '7', text: '视频' }])
})

it('passes over a dictionary that it cannot read', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  setCachedConfig('dictionaryMap', JSON.parse('[null, {"code":"sex"}]'))
  setDictionaryMap()
  expect(partten.sfSexList).toEqual([])
  expect(warn).toHaveBeenCalledOnce()
})
