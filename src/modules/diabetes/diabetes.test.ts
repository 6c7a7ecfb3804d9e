/*
 * Tests the rules that are particular to diabetes visits: the staple food target, the visit class,
 * the two glucose requirements, recent measurements from other visits, and what is copied or
 * merged. The tests drive the form through `set` and `fill`, then read its record, so handlers run
 * as they do on the page. Each test starts with a newly installed test platform, since recent
 * measurements are kept in its storage.
 */
import { beforeEach, expect, it } from 'vitest'
import { nextTick } from 'vue'
import { findCarriedOverOrigins } from '@/forms/carry-over'
import { type FormRecord, findField, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { autoUpdateStapleFoodTarget, calculateStapleFoodTarget } from '@/visits/form/staple-food'
import { copyEarlierVisit } from '@/visits/page/new-visit'
import { mergeFormIntoVisit } from '@/visits/page/second-visit'
import { saveBodyMeasurements } from '@/visits/recent-measurements'
import { diabetesForm } from './form'
import { diabetesVisit } from './kind'

beforeEach(() => void installTestPlatform())

// Numbers and numeric texts are both accepted. A blank height, a weight that isn't a number and
// the short heights in the table give undefined, not 0 or NaN.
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
])('calculates the staple food target for %s cm and %s kg: %s g', (height, weight, grams) => {
  expect(calculateStapleFoodTarget(height, weight)).toBe(grams)
})

/**
 * Acts like a user who enters one value, and returns the record after the handlers have run.
 */
function enterValue(record: FormRecord, settings: FormRecord, key: string, value: string): FormRecord {
  const form = useForm({ definition: diabetesForm, record, settings: () => settings })
  // `keysOf` also finds a key that is one half of a pair field.
  const field = diabetesForm.cards.flatMap(({ fields }) => fields).find((item) => keysOf(item).includes(key))!
  // The handlers in the form are registered per event: choices listen to 'change', the glucose
  // inputs to 'input'. With the wrong event the value would be stored without its consequences.
  form.set(field, key, value, field.kind === 'choice' ? 'change' : 'input')
  return form.record
}

const classLimit = { followupClass: { value: true, fasBdGluMg: 7 } }

// The record starts with class 2, so only 6.9, just below the limit of 7, shows a change to 1. A
// blank glucose or a missing glucose limit leaves the class alone. Making the fasting value
// optional makes the other one required, but making the second one required doesn't release the
// first.
it.each<[key: string, value: string, settings: FormRecord, result: FormRecord]>([
  ['fasBdGluMg', '7', classLimit, { followupClass: '2' }],
  ['fasBdGluMg', '6.9', classLimit, { followupClass: '1' }],
  ['fasBdGluMg', '', classLimit, { followupClass: '2' }],
  ['fasBdGluMg', '16.7', {}, { followupClass: '2' }],
  ['fasBdGluMg', '16.7', { followupClass: { value: true, systolicPress: 140 } }, { followupClass: '2' }],
  ['fasBdGluMgRequired', 'false', {}, { fasBdGluMgRequired: false, posBdGluMgRequired: true }],
  ['posBdGluMgRequired', 'true', {}, { fasBdGluMgRequired: true, posBdGluMgRequired: true }],
])(
  'updates the visit class or the required glucose values after %s was set to "%s"',
  (key, value, settings, expectedValues) => {
    expect(enterValue({ followupClass: '2', fasBdGluMgRequired: true }, settings, key, value)).toMatchObject(
      expectedValues,
    )
  },
)

// The index is calculated again from 170 cm and 65 kg: 65 / 1.7² = 22.49, not the stored 22. An
// age of 20 minutes is accepted, 31 isn't, and neither is a time 31 minutes ahead.
it.each([
  ['A', 20, { height: '170', currentWeight: '65', currentBodMasIndx: '22.49' }],
  ['A', 31, undefined],
  // The device’s clock was ahead during that visit, and was corrected since.
  ['A', -31, undefined],
  ['B', 20, undefined],
])(
  'finds measurements for the resident %s, %i minutes after a hypertension visit of A: %j',
  (certNumId, minutes, expectedValues) => {
    saveBodyMeasurements({
      record: { certNumId: 'A', height: '170', weight: '65', bodyMassIndex: '22' },
      origins: {},
    })
    const storedMeasurements = platform.storage.get('lastFollowupSigns') as object
    // Backdates the stored entry instead of waiting: 20 minutes are 1,200,000 ms before now, and a
    // negative number puts the entry in the future.
    platform.storage.set('lastFollowupSigns', { ...storedMeasurements, time: Date.now() - minutes * 60_000 })
    expect(diabetesVisit.readRecentMeasurements?.(certNumId)?.record).toEqual(expectedValues)
  },
)

// Without this, a weight from 2024 would appear as measured today, because the visit was saved
// only now.
it('dates the weight of an edited earlier visit to the day of that visit', () => {
  const record = { certNumId: 'A', weight: '65', followupDate: '2024-05-01' }
  saveBodyMeasurements({ record, origins: {} })
  expect(diabetesVisit.readRecentMeasurements?.('A')?.day).toBe('2024-05-01')
})

// `treatment` is copied in both cases, so a missed visit blanks its outcome and reason but not the
// rest of the record.
it.each([
  ['1', { visitEffect: '1', treatment: '1' }],
  ['2', { visitEffect: '', noVisitReason: '', treatment: '1' }],
])(
  'copies the outcome “1” (continued care) to the next visit, but not “2” (missed): “%s” becomes %j',
  (visitEffect, expectedValues) => {
    const record = { visitEffect, noVisitReason: '3', treatment: '1' }
    const context = { settings: {}, signBookData: {}, userInfo: {} }
    expect(copyEarlierVisit(diabetesVisit, context, { record, day: '2024-05-01' }).record).toMatchObject(
      expectedValues,
    )
  },
)

// A value that is copied but not shown would be saved again without anyone seeing it.
it('doesn’t copy measurements that the form doesn’t show', () => {
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const earlierVisit = { record: { rate: '96', waistline: '92', currentWeight: '66' }, day: '2024-05-01' }
  const expectedValues = { rate: '', waistline: '', currentWeight: '66' }
  expect(copyEarlierVisit(diabetesVisit, context, earlierVisit).record).toMatchObject(expectedValues)
})

// Typing 45 passes through '4', which sets the target to 100. Once the original weight is back,
// the target must return to the 200 that was entered, and it is 200 for a blank weight as well.
it('restores the entered staple food target when the weight is retyped', async () => {
  const record = { height: '140', currentWeight: '45', targtStapleFood: '200' }
  const form = useForm({ definition: diabetesForm, record, settings: () => ({}) })
  autoUpdateStapleFoodTarget(form)
  const targets = []
  for (const currentWeight of ['4', '45', '', '3', '30']) {
    form.fill({ currentWeight })
    // Lets Vue run pending watchers before the target is read.
    await nextTick()
    targets.push(form.record.targtStapleFood)
  }
  expect(targets).toEqual(['100', '200', '200', '100', '100'])
})

it('copies the glycated haemoglobin with its date, and updates the date with a new value', () => {
  const context = { settings: {}, signBookData: {}, userInfo: {} }
  const earlierVisit = { glyHemo: '6.8', checkDate: '2024-04-20', fasBdGluMg: '7' }
  // Only the record differs between the calls; the earlier day and the new visit's day stay the
  // same.
  const copyVisit = (record: FormRecord) =>
    copyEarlierVisit(diabetesVisit, context, { record, day: '2024-05-01' }, '2024-12-05')
  const { record, origins } = copyVisit(earlierVisit)
  // The glycated haemoglobin keeps its date of 2024-04-20, while the fasting glucose is blanked
  // because it's measured anew.
  expect(record).toMatchObject({ ...earlierVisit, fasBdGluMg: '' })
  // Without a value there is nothing to date, so the date is that of the new visit.
  expect(copyVisit({ ...earlierVisit, glyHemo: '' }).record.checkDate).toBe('2024-12-05')

  // A stored visit has no origins of its own, so they are found again by comparison with earlier
  // visits. Both ways must lead to the same behaviour when a new value is typed.
  const reopenedOrigins = findCarriedOverOrigins(diabetesForm, record, '2024-12-05', [earlierVisit])
  for (const initialOrigins of [origins, reopenedOrigins]) {
    const form = useForm({ definition: diabetesForm, record: {}, settings: () => ({}) })
    form.load(record, initialOrigins)
    form.set(findField(diabetesForm, 'glyHemo')!.field, 'glyHemo', '7.1', 'input')
    expect(form.record.checkDate).toBe('2024-12-05')
  }
  // A value dated to the day of the visit itself doesn't count as carried over.
  expect(findCarriedOverOrigins(diabetesForm, record, '2024-04-20', [earlierVisit])).toEqual({})

  // The first visit of the day holds the same old value and date that this form was opened with.
  // Since the form now differs from them, its value and date win together.
  const secondVisitForm = useForm({ definition: diabetesForm, record: {}, settings: () => ({}) })
  secondVisitForm.load({ ...record, glyHemo: '7.1', checkDate: '2024-12-05' })
  const mergedVisit = mergeFormIntoVisit(
    diabetesVisit,
    secondVisitForm,
    { record, origins },
    { glyHemo: '6.8', checkDate: '2024-04-20' },
  )
  expect(mergedVisit).toMatchObject({ glyHemo: '7.1', checkDate: '2024-12-05' })
})
