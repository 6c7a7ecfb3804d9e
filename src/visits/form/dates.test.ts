import { expect, it, vi } from 'vitest'
import { omitInapplicableValues } from '@/forms/conditions'
import { updateDerivedValues } from '@/forms/natures'
import { type Field, type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { nextVisitFields, visitFields } from './common-fields'
import { createFindingDateHandler, getAppendFollowUpDate } from './dates'

it.each([
  [undefined, '2024-03-12'],
  [0, '2024-03-12'],
  ['0', '2024-02-28'],
  ['14', '2024-03-13'],
])('puts the next follow-up as late as the setting %j says', (followUpNextDateInterval, next) => {
  expect(getAppendFollowUpDate('2024-02-28', { followUpNextDateInterval })).toBe(next)
  expect(getAppendFollowUpDate('', { followUpNextDateInterval })).toBe('')
})

it.each<[what: string, state: FormRecord, days: string[], examined: string]>([
  ['goes back with a new visit', {}, ['2024-03-01'], '2024-03-01'],
  ['follows when the doctor corrects that', {}, ['2024-03-01', '2024-03-04'], '2024-03-04'],
  ['stays with a stored visit', { editing: true }, ['2024-03-01'], '2024-03-08'],
])('the day of the examinations %s', (_, state, days, examined) => {
  const table = { cards: [{ title: '', fields: visitFields }] }
  const record = { followupDate: '2024-03-08', checkDate: '2024-03-08' }
  const form = useForm({ definition: table, record, state, settings: () => ({}) })
  for (const day of days) form.set(visitFields[0]!, 'followupDate', day, 'change')
  expect(form.record.checkDate).toBe(examined)
})

it('has nobody due after the last visit, and leaves everybody else the date that was agreed upon', () => {
  const table = { cards: [{ title: '', fields: [...visitFields, ...nextVisitFields] }] }
  const record = {
    followupDate: '2024-03-07',
    visitEffect: '1',
    nextFlupDate: '2024-06-07',
    followupClass: '2',
  }
  const form = useForm({ definition: table, record, settings: () => ({ isAutoAddVisit: true }) })
  /** What is stored as the next date then. */
  const set = (key: string, value: string) => {
    form.set(findField(table, key)!.field, key, value, 'change')
    return omitInapplicableValues(form, record).nextFlupDate
  }
  const choose = (outcome: string) => set('visitEffect', outcome)
  expect(set('nextFlupDate', '2024-04-10')).toBe('2024-04-10')
  expect([choose('3'), choose('1'), choose('2')]).toEqual(['', '2024-04-10', '2024-04-10'])
  expect([choose('3'), set('followupDate', '2024-03-08'), choose('1')]).toEqual(['', '', '2024-03-21'])

  // As taken over from another visit.
  form.fill({ visitEffect: '3' })
  updateDerivedValues(form, ['visitEffect'])
  expect(omitInapplicableValues(form, record).nextFlupDate).toBe('')
})

it('leaves a value that came along from an earlier visit its day', () => {
  const table = { cards: [{ title: '', fields: visitFields }] }
  const form = useForm({ definition: table, record: {}, settings: () => ({}) })
  const origins = { checkDate: { text: '2月20日', day: '2024-02-20' } }
  form.load({ followupDate: '2024-03-08', checkDate: '2024-02-20' }, origins)
  form.set(visitFields[0]!, 'followupDate', '2024-02-10', 'change')
  expect(form.record.checkDate).toBe('2024-02-20')
})

it.each<[what: string, state: FormRecord, day: string, typed: string[], examined: string]>([
  ['another one is typed', {}, '2024-03-08', ['胸片正常'], '2024-03-08'],
  ['a slip is corrected', {}, '2024-03-08', ['心电图。', '心电图'], '2024-01-05'],
  ['the same is found again', {}, '2024-03-08', ['', '心电图'], '2024-03-08'],
  ['another one comes after the save', { editing: true }, '2024-03-08', ['心电图：房颤'], '2024-03-08'],
  ['it is completed later', { editing: true }, '2024-02-08', ['心电图正常'], '2024-01-05'],
  ['another one takes its place later', { editing: true }, '2024-02-08', ['胸', '胸片'], '2024-02-08'],
  ['another one is pasted over it', { editing: true }, '2024-02-08', ['胸片正常'], '2024-02-08'],
])('knows the day of a finding when %s', (_, state, followupDate, typed, examined) => {
  vi.useFakeTimers({ now: new Date('2024-03-08T12:00'), toFake: ['Date'] })
  const field: Field = {
    kind: 'text',
    label: '',
    key: 'finding',
    nature: 'measured',
    on: { input: createFindingDateHandler('finding', 'day') },
  }
  const form = useForm({
    definition: { cards: [{ title: '', fields: [field] }] },
    record: {},
    state,
    settings: () => ({}),
  })
  const origin = { text: '', day: '2024-01-05' }
  form.load({ followupDate, finding: '心电图', day: '2024-01-05' }, { finding: origin, day: origin })
  for (const text of typed) form.set(field, 'finding', text, 'input')
  vi.useRealTimers()
  expect(form.record.day).toBe(examined)
})
