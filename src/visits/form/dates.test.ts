import { expect, it } from 'vitest'
import { conclude } from '@/forms/natures'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { visitFields } from './common-fields'
import { getAppendFollowUpDate } from './dates'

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
  const form = useForm({ table, record, state, settings: () => ({}) })
  for (const day of days) form.set(visitFields[0]!, 'followupDate', day, 'change')
  expect(form.record.checkDate).toBe(examined)
})

it('has nobody due after the last visit, and everybody else', () => {
  const table = { cards: [{ title: '', fields: visitFields }] }
  const record = {
    followupDate: '2024-03-07',
    visitEffect: '1',
    nextFlupDate: '2024-06-07',
    followupClass: '2',
  }
  const form = useForm({ table, record, settings: () => ({ isAutoAddVisit: true }) })
  const set = (position: number, key: string, value: string) => {
    form.set(visitFields[position]!, key, value, 'change')
    return form.record.nextFlupDate
  }
  const choose = (outcome: string) => set(2, 'visitEffect', outcome)
  expect([choose('3'), set(0, 'followupDate', '2024-03-08')]).toEqual(['', ''])
  expect([choose('2'), choose('3'), choose('1')]).toEqual(['2024-03-21', '', '2024-03-21'])

  // As taken over from another visit.
  form.fill({ visitEffect: '3' })
  conclude(form, ['visitEffect'])
  expect(form.record.nextFlupDate).toBe('')
})

it('leaves a value that came along from an earlier visit its day', () => {
  const table = { cards: [{ title: '', fields: visitFields }] }
  const form = useForm({ table, record: {}, settings: () => ({}) })
  const origins = { checkDate: { text: '2月20日', day: '2024-02-20' } }
  form.load({ followupDate: '2024-03-08', checkDate: '2024-02-20' }, origins)
  form.set(visitFields[0]!, 'followupDate', '2024-02-10', 'change')
  expect(form.record.checkDate).toBe('2024-02-20')
})
