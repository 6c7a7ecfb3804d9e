/*
 * Checks what the hypertension form fills in or locks by itself: the visit class, the next date
 * and the body mass index. Each test opens a form with chosen values and settings, then enters a
 * value through the form's own methods so that the field's handlers run, and reads the result from
 * the record. Tests about age also start the watcher on the ID number and wait a tick after
 * changing it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { type FormRecord, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { autoUpdateVisitClassByAge, hypertensionForm } from './form'

// Ages depend on the current day, so it is fixed at 5 March 2024. Only Date is faked, which leaves
// real timers running.
beforeEach(() => void vi.useFakeTimers({ now: new Date(2024, 2, 5), toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

function openForm(record: FormRecord, settings = {}) {
  const form = useForm({ definition: hypertensionForm, record, settings: () => settings })
  // Searches by all keys of a field, because the blood pressure field covers two.
  const fieldOf = (key: string) =>
    hypertensionForm.cards.flatMap(({ fields }) => fields).find((field) => keysOf(field).includes(key))!
  return { ...form, fieldOf }
}

/**
 * The digits give 15 March 1958 as the date of birth, so on the fixed day the resident is 65, ten
 * days before turning 66.
 */
const ID_NUMBER_AGE_65 = '110119195803150154'
const ID_NUMBER_AGE_50 = '110119197403150154'
/**
 * The keys ending in 1 hold the limits for elderly residents. A pressure of 145/85 therefore gives
 * class 1 for them, below 150, and class 2 for others, above 140.
 */
const classLimits = {
  value: true,
  systolicPress: 140,
  diastolicPress: 90,
  systolicPress1: 150,
  diastolicPress1: 90,
}

// A value equal to its limit counts as too high: 145/90 gives class 2 even for the elderly
// resident. Without a usable limit the class stays empty, even at 200.
it.each([
  [ID_NUMBER_AGE_65, '145', '85', classLimits, '1'],
  [ID_NUMBER_AGE_65, '145', '90', classLimits, '2'],
  [ID_NUMBER_AGE_50, '145', '85', classLimits, '2'],
  [ID_NUMBER_AGE_50, '139', '', { ...classLimits, diastolicPress: null }, '1'],
  [ID_NUMBER_AGE_50, '200', '85', {}, ''],
  [ID_NUMBER_AGE_50, '200', '', { value: true, systolicPress: '' }, ''],
])(
  'determines the visit class of the resident %s with %s/%s by the limits %j',
  (certNumId, systolicPress, diastolicPress, limits, expectedClass) => {
    const form = openForm({ certNumId, diastolicPress, followupClass: '' }, { followupClass: limits })
    form.set(form.fieldOf('systolicPress'), 'systolicPress', systolicPress, 'input')
    expect(form.record.followupClass).toBe(expectedClass)
  },
)

// At 130/80 the limits give class 1. It may replace class 3 only if that class was carried over
// from an earlier visit, which the origins passed to load express.
it.each([
  ['keeps the class “adverse reaction”', {}, '3'],
  [
    'replaces the class “adverse reaction” of an earlier visit',
    { followupClass: { text: '2月1日', day: '2024-02-01' } },
    '1',
  ],
])('%s when the blood pressure changes', (_, origins, expectedClass) => {
  const form = openForm({}, { followupClass: classLimits })
  form.load({ followupClass: '3', diastolicPress: '80' }, origins)
  form.set(form.fieldOf('systolicPress'), 'systolicPress', '130', 'input')
  expect(form.record.followupClass).toBe(expectedClass)
})

// At 145/85 without an ID number the usual limits give class 2. A stored 2 therefore counts as
// determined automatically, whereas 4 can only be the doctor's choice.
it.each([
  ['2', '1'],
  ['4', '4'],
])(
  'updates the visit class when the resident turns out to be elderly, unless the doctor selected it: %s → %s',
  async (classBefore, classAfter) => {
    const form = openForm(
      { systolicPress: '145', diastolicPress: '85', followupClass: classBefore },
      { followupClass: classLimits },
    )
    autoUpdateVisitClassByAge(form)
    const enterSystolicPressure = (text: string) =>
      form.set(form.fieldOf('systolicPress'), 'systolicPress', text, 'input')
    enterSystolicPressure('139')
    form.fill({ certNumId: ID_NUMBER_AGE_65 })
    // The watcher on the ID number runs after the current tick, so the class is not updated before
    // this.
    await nextTick()
    expect(form.record.followupClass).toBe(classAfter)
    // Only this value tells the limits apart: 145 would be class 2 by the usual limit of 140, but
    // stays class 1 by 150.
    enterSystolicPressure('145')
    expect(form.record.followupClass).toBe(classAfter)
  },
)

it('determines the visit class by the last known age while the ID number is being typed', async () => {
  const record = { certNumId: ID_NUMBER_AGE_65, systolicPress: '', diastolicPress: '85', followupClass: '' }
  const form = openForm(record, { followupClass: classLimits })
  autoUpdateVisitClassByAge(form)
  // Clears and retypes the same number, with a tick after each step so that the watcher sees both.
  // The callback runs while the number is missing.
  const reenterResident = async (onResidentCleared: () => void) => {
    form.fill({ certNumId: '' })
    await nextTick()
    onResidentCleared()
    form.fill({ certNumId: ID_NUMBER_AGE_65 })
    await nextTick()
    return form.record.followupClass
  }
  const enterSystolicPressure = (value: string) =>
    form.set(form.fieldOf('systolicPress'), 'systolicPress', value, 'input')
  expect(await reenterResident(() => enterSystolicPressure('145'))).toBe('1')
  // Differs from the class 1 that 145/85 gives an elderly resident. Retyping the same number
  // leaves the age group unchanged, so it must stay.
  form.fill({ followupClass: '2' })
  expect(await reenterResident(() => {})).toBe('2')
  // An invalid ID number gives no age, so the usual limits apply.
  form.fill({ certNumId: ID_NUMBER_AGE_50.replace(/.$/, '9'), followupClass: '' })
  await nextTick()
  // The limit for the elderly would give class 1 at 146, so class 2 proves that the former age
  // group no longer counts.
  enterSystolicPressure('146')
  expect(form.record.followupClass).toBe('2')
})

// The class is locked only if the setting is on, limits and pressure are present, and the class
// equals the one that they give. The text 'true' counts as on.
it.each([
  [{ banFollowupClassAndNextFlupDate: 'true', followupClass: classLimits }, '150', '2', false],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: classLimits }, '150', '3', true],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: classLimits }, '150', '', true],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: classLimits }, '', '2', true],
  [{ banFollowupClassAndNextFlupDate: true }, '150', '2', true],
  [{ followupClass: classLimits }, '150', '2', true],
])(
  'allows changing the visit class with the settings %j, the pressure %j and the class %j: %s',
  (...values) => {
    const [settings, systolicPress, followupClass, isEnabled] = values
    const form = openForm({ systolicPress, followupClass }, settings)
    expect(form.isEnabled(form.fieldOf('followupClass'))).toBe(isEnabled)
  },
)

// Class 2 with automatic visits moves 31 January by 13 days, or by the interval of 20 if one is
// set. The other cases add three months and end on 30 April, as April has no 31st day.
it.each([
  ['2', { isAutoAddVisit: true }, '2024-02-13'],
  ['2', { isAutoAddVisit: true, followUpNextDateInterval: '20' }, '2024-02-20'],
  ['2', {}, '2024-04-30'],
  ['2', { isAutoAddVisit: '0' }, '2024-04-30'],
  ['2', { isAutoAddVisit: 'true' }, '2024-02-13'],
  ['1', { isAutoAddVisit: true }, '2024-04-30'],
])(
  'sets the next date of a visit of class %s with the settings %j to %s',
  (followupClass, settings, expectedDate) => {
    const form = openForm({ followupClass }, settings)
    form.set(form.fieldOf('followupDate'), 'followupDate', '2024-01-31', 'change')
    expect(form.record.nextFlupDate).toBe(expectedDate)
  },
)

// 70 kg at 1.75 m gives 70 / 3.0625 = 22.857, rounded to 22.86. Without a height the typed 23 must
// not be cleared.
it.each([
  [{ weight: '70', height: '175', bodyMassIndex: '' }, '22.86'],
  [{ weight: '70', height: '', bodyMassIndex: '23' }, '23'],
])('calculates the body mass index only if the height is known: %j', (record, expectedIndex) => {
  const form = openForm(record)
  form.blur(form.fieldOf('weight'), record.weight)
  expect(form.record.bodyMassIndex).toBe(expectedIndex)
})
