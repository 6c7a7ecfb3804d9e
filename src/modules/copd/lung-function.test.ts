import { expect, it } from 'vitest'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { copdForm } from './form'
import { assessBronchodilation, hasTestBefore, toLungFunctionValues } from './lung-function'

const NOTHING = {
  fev1: null,
  fvc: null,
  fev1Fvc: null,
  fev1FvcPercent: null,
  fev1Percent: null,
  pefPercent: null,
}

const openForm = () => useForm({ definition: copdForm, record: {}, settings: () => ({}) })

it('keeps the tests before and after the drug apart, and compares them', () => {
  const form = openForm()
  const take = (test: Partial<Record<keyof typeof NOTHING, number>>, isAfterDrug: boolean) =>
    form.enterValues(toLungFunctionValues(form, { ...NOTHING, ...test }, isAfterDrug), '')
  take({ fev1: 1.3, fvc: 2.4, fev1Fvc: 0.5417, fev1Percent: 80, pefPercent: 110 }, false)
  expect(form.record).toMatchObject({ fev1: 1.3, fvc1: 2.4, fev1Fvc: 54, fev1Yjz: 80, pefYjz: 110 })
  take({ fev1: 1.52, fev1Percent: 85 }, true)
  expect(form.record).toMatchObject({ fev1: 1.3, szhFev1: 1.52, szhFev1Yjz: 85, zqgjg: '1' })

  // Nothing of the first test stays beside the second one.
  take({ fev1: 1.4 }, false)
  expect(form.record).toMatchObject({
    fev1: 1.4,
    fvc1: '',
    fev1Yjz: '',
    pefYjz: '',
    szhFev1: 1.52,
    zqgjg: '2',
  })

  // Nor the result beside one that says nothing, also in a stored visit.
  for (const stored of [{ ...form.record }, { fev1: '1.3', szhFev1: '1.52', zqgjg: '1' }]) {
    form.load(stored)
    take({ fvc: 2.4 }, true)
    expect(form.record).toMatchObject({ szhFev1: '', zqgjg: '' })
    take({ fev1: 1.52 }, true)
  }

  const { field } = findField(copdForm, 'fev1')!
  form.set(field, 'fev1', '1.2', 'input')
  expect(form.record.zqgjg).toBe('1')
  form.set(field, 'fev1', '', 'input')
  expect(form.record.zqgjg).toBe('')
})

it('compares no test with one of an earlier visit', () => {
  const form = openForm()
  const origin = { text: '2月1日', day: '2024-02-01' }
  const earlier = { fev1: 1, szhFev1: 1.3, zqgjg: '1' }
  form.load(earlier, { fev1: origin, szhFev1: origin, zqgjg: origin })
  expect(hasTestBefore(form)).toBe(false)
  form.enterValues(toLungFunctionValues(form, { ...NOTHING, fev1: 1.1 }, false), '')
  expect(form.record).toMatchObject({ fev1: 1.1, szhFev1: '', zqgjg: '' })

  form.load(earlier, { fev1: origin, szhFev1: origin, zqgjg: origin })
  for (const [typed, zqgjg] of [
    ['1.25', ''],
    ['1', '1'],
  ] as const) {
    form.set(findField(copdForm, 'fev1')!.field, 'fev1', typed, 'input')
    expect(form.record).toMatchObject({ fev1: typed, szhFev1: 1.3, zqgjg })
  }
})

it.each<[FormRecord, string | undefined]>([
  [{ fev1: '1.0', szhFev1: '1.2' }, '1'],
  [{ fev1: 2.5, szhFev1: 2.8 }, '1'],
  [{ fev1: 2, szhFev1: 2.2 }, '2'],
  [{ fev1: 1, szhFev1: 1.19 }, '2'],
  [{ fev1: '不适用', szhFev1: 1.2 }, undefined],
  [{ fev1: '', szhFev1: 1.2 }, undefined],
])('judges the drug by %j', (form, result) => {
  expect(assessBronchodilation(form)).toBe(result)
})
