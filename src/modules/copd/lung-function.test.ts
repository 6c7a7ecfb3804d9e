import { expect, it } from 'vitest'
import type { FormRecord } from '@/forms/types'
import { bronchodilation, lungFunctionValues } from './lung-function'

const NOTHING = {
  fev1: null,
  fvc: null,
  fev1Fvc: null,
  fev1FvcPercent: null,
  fev1Percent: null,
  pefPercent: null,
}

it('keeps the tests before and after the drug apart, and compares them', () => {
  const before = lungFunctionValues({ ...NOTHING, fev1: 1.3, fvc: 2.4, fev1Fvc: 0.5417 }, {}, false)
  expect(before).toEqual({ fev1: 1.3, fvc1: 2.4, fev1Fvc: 54 })
  const after = lungFunctionValues({ ...NOTHING, fev1: 1.52, fev1Percent: 85 }, before, true)
  expect(after).toEqual({ szhFev1: 1.52, szhFev1Yjz: 85, zqgjg: '1' })
  const again = lungFunctionValues({ ...NOTHING, fev1: 1.4 }, { ...before, ...after }, false)
  expect(again).toEqual({ fev1: 1.4, zqgjg: '2' })
  expect(lungFunctionValues(NOTHING, before, false)).toEqual({})
})

it.each<[FormRecord, string | undefined]>([
  [{ fev1: '1.0', szhFev1: '1.2' }, '1'],
  [{ fev1: 2.5, szhFev1: 2.8 }, '1'],
  [{ fev1: 2, szhFev1: 2.2 }, '2'],
  [{ fev1: 1, szhFev1: 1.19 }, '2'],
  [{ fev1: '不适用', szhFev1: 1.2 }, undefined],
  [{ fev1: '', szhFev1: 1.2 }, undefined],
])('judges the drug by %j', (form, result) => {
  expect(bronchodilation(form)).toBe(result)
})
