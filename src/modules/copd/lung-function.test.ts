/*
 * Runs spirometer tests and typed values through a real form, so that the handlers, origins and
 * undo entries of the fields take part. The steps within a test build on each other, because they
 * share one form.
 */
import { expect, it } from 'vitest'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { copdForm } from './form'
import { assessBronchodilation, hasTestBeforeBronchodilator, toLungFunctionValues } from './lung-function'

const EMPTY_TEST = {
  fev1: null,
  fvc: null,
  fev1Fvc: null,
  fev1FvcPercent: null,
  fev1Percent: null,
  pefPercent: null,
}

const openForm = () => useForm({ definition: copdForm, record: {}, settings: () => ({}) })

it('stores the tests before and after the bronchodilator separately, and compares them', () => {
  const form = openForm()
  const enterTest = (
    test: Partial<Record<keyof typeof EMPTY_TEST, number>>,
    isAfterBronchodilator: boolean,
  ) => form.enterValues(toLungFunctionValues(form, { ...EMPTY_TEST, ...test }, isAfterBronchodilator), '')
  // The ratio 0.5417 is stored as 54 percent. There is no result yet, as the second FEV1 is
  // missing.
  enterTest({ fev1: 1.3, fvc: 2.4, fev1Fvc: 0.5417, fev1Percent: 80, pefPercent: 110 }, false)
  expect(form.record).toMatchObject({ fev1: 1.3, fvc1: 2.4, fev1Fvc: 54, fev1Yjz: 80, pefYjz: 110 })
  // The rise of 0.22 L is about 17 % of 1.3, which meets both limits.
  enterTest({ fev1: 1.52, fev1Percent: 85 }, true)
  expect(form.record).toMatchObject({ fev1: 1.3, szhFev1: 1.52, szhFev1Yjz: 85, zqgjg: '1' })

  // A new test clears the values that only the former one had.
  enterTest({ fev1: 1.4 }, false)
  expect(form.record).toMatchObject({
    fev1: 1.4,
    fvc1: '',
    fev1Yjz: '',
    pefYjz: '',
    szhFev1: 1.52,
    zqgjg: '2',
  })

  // A test without FEV1 clears the result, also in a stored visit.
  for (const storedRecord of [{ ...form.record }, { fev1: '1.3', szhFev1: '1.52', zqgjg: '1' }]) {
    // The second record is loaded without origins, so its result looks like one that the doctor
    // selected. It must be cleared all the same.
    form.load(storedRecord)
    enterTest({ fvc: 2.4 }, true)
    expect(form.record).toMatchObject({ szhFev1: '', zqgjg: '' })
    enterTest({ fev1: 1.52 }, true)
  }

  const { field } = findField(copdForm, 'fev1')!
  // From 1.2 to 1.52 is 0.32 L or about 27 %.
  form.set(field, 'fev1', '1.2', 'input')
  expect(form.record.zqgjg).toBe('1')
  form.set(field, 'fev1', '', 'input')
  expect(form.record.zqgjg).toBe('')

  // Only a new test replaces a result that the doctor has selected.
  form.set(findField(copdForm, 'zqgjg')!.field, 'zqgjg', '2', 'change')
  for (const typedFev1 of ['1.2', '']) {
    form.set(field, 'fev1', typedFev1, 'input')
    expect(form.record.zqgjg).toBe('2')
  }
  // The same 1.2 that changed nothing when typed replaces the selected '2' when it comes from a
  // test.
  enterTest({ fev1: 1.2 }, false)
  expect(form.record.zqgjg).toBe('1')
})

it('doesn’t compare a test with one of an earlier visit', () => {
  const form = openForm()
  const origin = { text: '2月1日', day: '2024-02-01' }
  const earlierValues = { fev1: 1, szhFev1: 1.3, zqgjg: '1' }
  form.load(earlierValues, { fev1: origin, szhFev1: origin, zqgjg: origin })
  expect(hasTestBeforeBronchodilator(form)).toBe(false)
  // If the old 1.3 stayed, the rise of 0.2 L or 18 % would wrongly count as positive.
  form.enterValues(toLungFunctionValues(form, { ...EMPTY_TEST, fev1: 1.1 }, false), '')
  expect(form.record).toMatchObject({ fev1: 1.1, szhFev1: '', zqgjg: '' })

  form.load(earlierValues, { fev1: origin, szhFev1: origin, zqgjg: origin })
  // Typing 1.25 makes the two values differ in origin, so the result is cleared. Typing the former
  // 1 again brings it back.
  for (const [typedFev1, zqgjg] of [
    ['1.25', ''],
    ['1', '1'],
  ] as const) {
    form.set(findField(copdForm, 'fev1')!.field, 'fev1', typedFev1, 'input')
    expect(form.record).toMatchObject({ fev1: typedFev1, szhFev1: 1.3, zqgjg })
  }
})

// Both limits are inclusive: 1.0 to 1.2 is exactly 0.2 L, and 2.5 to 2.8 exactly 12 %. The next
// two each miss one limit, with 10 % and 0.19 L.
it.each<[FormRecord, string | undefined]>([
  [{ fev1: '1.0', szhFev1: '1.2' }, '1'],
  [{ fev1: 2.5, szhFev1: 2.8 }, '1'],
  [{ fev1: 2, szhFev1: 2.2 }, '2'],
  [{ fev1: 1, szhFev1: 1.19 }, '2'],
  [{ fev1: '不适用', szhFev1: 1.2 }, undefined],
  [{ fev1: '', szhFev1: 1.2 }, undefined],
])('assesses the bronchodilation test with %j', (form, expectedResult) => {
  expect(assessBronchodilation(form)).toBe(expectedResult)
})
