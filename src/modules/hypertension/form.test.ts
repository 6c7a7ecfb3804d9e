import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { type FormRecord, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { autoUpdateClassByAge, hypertensionForm } from './form'

beforeEach(() => void vi.useFakeTimers({ now: new Date(2024, 2, 5), toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

function open(record: FormRecord, settings = {}) {
  const form = useForm({ definition: hypertensionForm, record, settings: () => settings })
  const fieldOf = (key: string) =>
    hypertensionForm.cards.flatMap(({ fields }) => fields).find((field) => keysOf(field).includes(key))!
  return { ...form, fieldOf }
}

const AGED_65 = '110119195803150154'
const AGED_50 = '110119197403150154'
const limits = {
  value: true,
  systolicPress: 140,
  diastolicPress: 90,
  systolicPress1: 150,
  diastolicPress1: 90,
}

it.each([
  [AGED_65, '145', '85', limits, '1'],
  [AGED_65, '145', '90', limits, '2'],
  [AGED_50, '145', '85', limits, '2'],
  [AGED_50, '139', '', { ...limits, diastolicPress: null }, '1'],
  [AGED_50, '200', '85', {}, ''],
  [AGED_50, '200', '', { value: true, systolicPress: '' }, ''],
])(
  'puts %s with %s/%s into a class by %j',
  (certNumId, systolicPress, diastolicPress, followupClass, expected) => {
    const form = open({ certNumId, diastolicPress, followupClass: '' }, { followupClass })
    form.set(form.fieldOf('systolicPress'), 'systolicPress', systolicPress, 'input')
    expect(form.record.followupClass).toBe(expected)
  },
)

it.each([
  ['stays', {}, '3'],
  ['gives way when it is of an earlier visit', { followupClass: { text: '2月1日', day: '2024-02-01' } }, '1'],
])('a reaction that the doctor has found %s, whatever the pressure', (_, origins, expected) => {
  const form = open({}, { followupClass: limits })
  form.load({ followupClass: '3', diastolicPress: '80' }, origins)
  form.set(form.fieldOf('systolicPress'), 'systolicPress', '130', 'input')
  expect(form.record.followupClass).toBe(expected)
})

it.each([
  ['2', '1'],
  ['4', '4'],
])('puts a visit of class %s into class %s once it is that of somebody older', async (before, after) => {
  const form = open(
    { systolicPress: '145', diastolicPress: '85', followupClass: before },
    { followupClass: limits },
  )
  autoUpdateClassByAge(form)
  const type = (text: string) => form.set(form.fieldOf('systolicPress'), 'systolicPress', text, 'input')
  type('139')
  form.fill({ certNumId: AGED_65 })
  await nextTick()
  expect(form.record.followupClass).toBe(after)
  type('145')
  expect(form.record.followupClass).toBe(after)
})

it('keeps to the age of somebody whose name is being corrected', async () => {
  const record = { certNumId: AGED_65, systolicPress: '', diastolicPress: '85', followupClass: '' }
  const form = open(record, { followupClass: limits })
  autoUpdateClassByAge(form)
  const correctName = async (meanwhile: () => void) => {
    form.fill({ certNumId: '' })
    await nextTick()
    meanwhile()
    form.fill({ certNumId: AGED_65 })
    await nextTick()
    return form.record.followupClass
  }
  const measure = (value: string) => form.set(form.fieldOf('systolicPress'), 'systolicPress', value, 'input')
  expect(await correctName(() => measure('145'))).toBe('1')
  form.fill({ followupClass: '2' })
  expect(await correctName(() => {})).toBe('2')
  // Of somebody with a mistyped number nobody knows the age.
  form.fill({ certNumId: AGED_50.replace(/.$/, '9'), followupClass: '' })
  await nextTick()
  measure('146')
  expect(form.record.followupClass).toBe('2')
})

it.each([
  [{ banFollowupClassAndNextFlupDate: 'true', followupClass: limits }, '150', '2', false],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: limits }, '150', '3', true],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: limits }, '150', '', true],
  [{ banFollowupClassAndNextFlupDate: true, followupClass: limits }, '', '2', true],
  [{ banFollowupClassAndNextFlupDate: true }, '150', '2', true],
  [{ followupClass: limits }, '150', '2', true],
])('with %j, a pressure of %j and class %j lets the doctor choose: %s', (...line) => {
  const [settings, systolicPress, followupClass, isFree] = line
  const form = open({ systolicPress, followupClass }, settings)
  expect(form.isEnabled(form.fieldOf('followupClass'))).toBe(isFree)
})

it.each([
  ['2', { isAutoAddVisit: true }, '2024-02-13'],
  ['2', { isAutoAddVisit: true, followUpNextDateInterval: '20' }, '2024-02-20'],
  ['2', {}, '2024-04-30'],
  ['2', { isAutoAddVisit: '0' }, '2024-04-30'],
  ['2', { isAutoAddVisit: 'true' }, '2024-02-13'],
  ['1', { isAutoAddVisit: true }, '2024-04-30'],
])('sets the next date of a visit of class %s with %j to %s', (followupClass, settings, next) => {
  const form = open({ followupClass }, settings)
  form.set(form.fieldOf('followupDate'), 'followupDate', '2024-01-31', 'change')
  expect(form.record.nextFlupDate).toBe(next)
})

it.each([
  [{ weight: '70', height: '175', bodyMassIndex: '' }, '22.86'],
  [{ weight: '70', height: '', bodyMassIndex: '23' }, '23'],
])('computes the body-mass index of %j', (record, index) => {
  const form = open(record)
  form.blur(form.fieldOf('weight'), record.weight)
  expect(form.record.bodyMassIndex).toBe(index)
})
