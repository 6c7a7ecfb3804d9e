import { beforeEach, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { findCarriedOverOrigins } from '@/forms/natures'
import { type FormRecord, findField, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { autoUpdateStapleFoodTarget, calculateStapleFoodTarget } from '@/visits/form/staple-food'
import { saveBodyMeasurements } from '@/visits/last-signs'
import { copyEarlierVisit } from '@/visits/page/new-visit'
import { mergeFormIntoVisit } from '@/visits/page/second-visit'
import { diabetesForm } from './form'
import { diabetesVisit } from './kind'

beforeEach(() => void installTestPlatform())

it.each([
  [170, 65, 300],
  [170, 60, 400],
  ['165', '66', 150],
  [138, 40, undefined],
  [137, 40, undefined],
  [105, 50, undefined],
  [104, 50, undefined],
  ['', 50, undefined],
  [170, '不适用', undefined],
])('allows %s cm and %s kg %s g of staple food', (height, weight, grams) => {
  expect(calculateStapleFoodTarget(height, weight)).toBe(grams)
})

function choose(record: FormRecord, settings: FormRecord, key: string, value: string): FormRecord {
  const form = useForm({ definition: diabetesForm, record, settings: () => settings })
  const field = diabetesForm.cards.flatMap(({ fields }) => fields).find((one) => keysOf(one).includes(key))!
  form.set(field, key, value, field.kind === 'choice' ? 'change' : 'input')
  return form.record
}

const limit = { followupClass: { value: true, fasBdGluMg: 7 } }

it.each<[key: string, value: string, settings: FormRecord, result: FormRecord]>([
  ['fasBdGluMg', '7', limit, { followupClass: '2' }],
  ['fasBdGluMg', '6.9', limit, { followupClass: '1' }],
  ['fasBdGluMg', '', limit, { followupClass: '2' }],
  ['fasBdGluMg', '16.7', {}, { followupClass: '2' }],
  ['fasBdGluMg', '16.7', { followupClass: { value: true, systolicPress: 140 } }, { followupClass: '2' }],
  ['fasBdGluMgRequired', 'false', {}, { fasBdGluMgRequired: false, posBdGluMgRequired: true }],
  ['posBdGluMgRequired', 'true', {}, { fasBdGluMgRequired: true, posBdGluMgRequired: true }],
])('draws its conclusions from %s = "%s"', (key, value, settings, result) => {
  expect(choose({ followupClass: '2', fasBdGluMgRequired: true }, settings, key, value)).toMatchObject(result)
})

it.each([
  ['A', 20, { height: '170', currentWeight: '65', currentBodMasIndx: '22.49' }],
  ['A', 31, undefined],
  // The clock was ahead, and has been put right.
  ['A', -31, undefined],
  ['B', 20, undefined],
])('begins the first visit of %s, %i minutes after one of A, with %j', (certNumId, minutes, signs) => {
  saveBodyMeasurements({
    record: { certNumId: 'A', height: '170', weight: '65', bodyMassIndex: '22' },
    origins: {},
  })
  const kept = platform.storage.get('lastFollowupSigns') as object
  platform.storage.set('lastFollowupSigns', { ...kept, time: Date.now() - minutes * 60_000 })
  expect(diabetesVisit.measuredLately?.(certNumId)?.record).toEqual(signs)
})

it('begins with the weight of an old visit that was just corrected as with one of that day', () => {
  const record = { certNumId: 'A', weight: '65', followupDate: '2024-05-01' }
  saveBodyMeasurements({ record, origins: {} })
  expect(diabetesVisit.measuredLately?.('A')?.day).toBe('2024-05-01')
})

it.each([
  ['1', { visitEffect: '1', treatment: '1' }],
  ['2', { visitEffect: '', noVisitReason: '', treatment: '1' }],
])('begins after a visit with the outcome %s with %j', (visitEffect, begun) => {
  const record = { visitEffect, noVisitReason: '3', treatment: '1' }
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  expect(copyEarlierVisit(diabetesVisit, around, { record, day: '2024-05-01' }).record).toMatchObject(begun)
})

it('repeats no pulse of an earlier day, which nobody would see in the form', () => {
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const earlier = { record: { rate: '96', waistline: '92', currentWeight: '66' }, day: '2024-05-01' }
  const begun = { rate: '', waistline: '', currentWeight: '66' }
  expect(copyEarlierVisit(diabetesVisit, around, earlier).record).toMatchObject(begun)
})

it('keeps the target that a doctor has chosen while a weight is typed again', async () => {
  const record = { height: '140', currentWeight: '45', targtStapleFood: '200' }
  const form = useForm({ definition: diabetesForm, record, settings: () => ({}) })
  autoUpdateStapleFoodTarget(form)
  const targets = []
  for (const currentWeight of ['4', '45', '', '3', '30']) {
    form.fill({ currentWeight })
    await nextTick()
    targets.push(form.record.targtStapleFood)
  }
  expect(targets).toEqual(['100', '200', '200', '100', '100'])
})

it('keeps an old long-term glucose and its day together until it is measured anew', () => {
  const around = { settings: {}, signBookData: {}, userInfo: {} }
  const earlier = { glyHemo: '6.8', checkDate: '2024-04-20', fasBdGluMg: '7' }
  const copy = (record: FormRecord) =>
    copyEarlierVisit(diabetesVisit, around, { record, day: '2024-05-01' }, '2024-12-05')
  const { record, origins } = copy(earlier)
  expect(record).toMatchObject({ ...earlier, fasBdGluMg: '' })
  expect(copy({ ...earlier, glyHemo: '' }).record.checkDate).toBe('2024-12-05')

  const stored = findCarriedOverOrigins(diabetesForm, record, '2024-12-05', [earlier])
  for (const from of [origins, stored]) {
    const form = useForm({ definition: diabetesForm, record: {}, settings: () => ({}) })
    form.load(record, from)
    form.set(findField(diabetesForm, 'glyHemo')!.field, 'glyHemo', '7.1', 'input')
    expect(form.record.checkDate).toBe('2024-12-05')
  }
  expect(findCarriedOverOrigins(diabetesForm, record, '2024-04-20', [earlier])).toEqual({})

  const second = useForm({ definition: diabetesForm, record: {}, settings: () => ({}) })
  second.load({ ...record, glyHemo: '7.1', checkDate: '2024-12-05' })
  const joined = mergeFormIntoVisit(
    diabetesVisit,
    second,
    { record, origins },
    { glyHemo: '6.8', checkDate: '2024-04-20' },
  )
  expect(joined).toMatchObject({ glyHemo: '7.1', checkDate: '2024-12-05' })
})
