/*
 * Checks how the dates of a visit follow one another: the next visit, the examination and a
 * finding. Apart from the interval calculation, the tests drive a real form: they load or pass a
 * record, send changes through `form.set` with the field whose handlers should run, and read the
 * resulting record. The order of the changes matters, because the handlers compare each new value
 * with the previous one and may undo their own earlier effect.
 */
import { expect, it, vi } from 'vitest'
import { updateDerivedValues } from '@/forms/carry-over'
import { omitInapplicableValues } from '@/forms/conditions'
import { type Field, type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { dateAndOutcomeFields, nextVisitFields } from './common-fields'
import { createFindingDateHandler, getAppendFollowUpDate } from './dates'

// A missing or numeric 0 interval falls back to 13 days, and 2024 is a leap year, so 28 February
// leads to 12 March. The text "0" is truthy and therefore really adds no days.
it.each([
  [undefined, '2024-03-12'],
  [0, '2024-03-12'],
  ['0', '2024-02-28'],
  ['14', '2024-03-13'],
])('calculates the date of an additional visit for the interval %j', (followUpNextDateInterval, next) => {
  expect(getAppendFollowUpDate('2024-02-28', { followUpNextDateInterval })).toBe(next)
  expect(getAppendFollowUpDate('', { followUpNextDateInterval })).toBe('')
})

// After the first change, the examination date 2024-03-01 is earlier than 2024-03-04, so it moves
// again only because it equals the visit's previous date.
it.each<[what: string, state: FormRecord, days: string[], expectedDate: string]>([
  ['moves the examination date with the date of a new visit', {}, ['2024-03-01'], '2024-03-01'],
  [
    'moves the examination date again when the doctor corrects the visit’s date',
    {},
    ['2024-03-01', '2024-03-04'],
    '2024-03-04',
  ],
  ['keeps the examination date of a stored visit', { editing: true }, ['2024-03-01'], '2024-03-08'],
])('%s', (_, state, days, expectedDate) => {
  const definition = { cards: [{ title: '', fields: dateAndOutcomeFields }] }
  const record = { followupDate: '2024-03-08', checkDate: '2024-03-08' }
  const form = useForm({ definition, record, state, settings: () => ({}) })
  for (const day of days) form.set(dateAndOutcomeFields[0]!, 'followupDate', day, 'change')
  expect(form.record.checkDate).toBe(expectedDate)
})

it('plans no visit after care has ended, and otherwise keeps the agreed date', () => {
  const definition = { cards: [{ title: '', fields: [...dateAndOutcomeFields, ...nextVisitFields] }] }
  const record = {
    followupDate: '2024-03-07',
    visitEffect: '1',
    nextFlupDate: '2024-06-07',
    followupClass: '2',
  }
  // With this setting and class 2, a recalculated date is that of an additional visit, 13 days
  // later, instead of the usual three months.
  const form = useForm({ definition, record, settings: () => ({ isAutoAddVisit: true }) })
  /** Returns the next date as a save would store it. */
  const setValue = (key: string, value: string) => {
    form.set(findField(definition, key)!.field, key, value, 'change')
    return omitInapplicableValues(form, record).nextFlupDate
  }
  const setOutcome = (outcome: string) => setValue('visitEffect', outcome)
  expect(setValue('nextFlupDate', '2024-04-10')).toBe('2024-04-10')
  // Outcome 3 empties the stored date, and returning to 1 or 2 brings back the agreed date instead
  // of a calculated one.
  expect([setOutcome('3'), setOutcome('1'), setOutcome('2')]).toEqual(['', '2024-04-10', '2024-04-10'])
  // The visit's date changes while care has ended, so the agreed date is no longer valid.
  // Reopening care gives 2024-03-08 plus 13 days; three months would give 2024-06-08.
  expect([setOutcome('3'), setValue('followupDate', '2024-03-08'), setOutcome('1')]).toEqual([
    '',
    '',
    '2024-03-21',
  ])

  // The outcome can also be imported from another visit.
  form.fill({ visitEffect: '3' })
  updateDerivedValues(form, ['visitEffect'])
  expect(omitInapplicableValues(form, record).nextFlupDate).toBe('')
})

it('keeps the date of a finding that was carried over from an earlier visit', () => {
  const definition = { cards: [{ title: '', fields: dateAndOutcomeFields }] }
  const form = useForm({ definition, record: {}, settings: () => ({}) })
  const origins = { checkDate: { text: '2月20日', day: '2024-02-20' } }
  form.load({ followupDate: '2024-03-08', checkDate: '2024-02-20' }, origins)
  // The new visit date is before the examination, which would normally pull the examination date
  // back to 2024-02-10. The entry in `origins` prevents it.
  form.set(dateAndOutcomeFields[0]!, 'followupDate', '2024-02-10', 'change')
  expect(form.record.checkDate).toBe('2024-02-20')
})

// A text counts as replaced if it has fewer than two characters, or if it starts differently and
// neither text contains the other. So "胸" replaces "心电图" and sets the date, and the following "胸片"
// only extends it and leaves that date alone.
it.each<[what: string, state: FormRecord, day: string, typed: string[], expectedDate: string]>([
  ['uses the visit’s date for a replaced finding', {}, '2024-03-08', ['胸片正常'], '2024-03-08'],
  [
    'keeps the date of a finding if a typo is corrected',
    {},
    '2024-03-08',
    ['心电图。', '心电图'],
    '2024-01-05',
  ],
  [
    'uses the visit’s date if a finding is deleted and typed again',
    {},
    '2024-03-08',
    ['', '心电图'],
    '2024-03-08',
  ],
  [
    'uses the visit’s date if a finding is completed after the save, but on the same day',
    { editing: true },
    '2024-03-08',
    ['心电图：房颤'],
    '2024-03-08',
  ],
  [
    'keeps the date of a finding that is completed on a later day',
    { editing: true },
    '2024-02-08',
    ['心电图正常'],
    '2024-01-05',
  ],
  [
    'uses the visit’s date if a finding is replaced on a later day',
    { editing: true },
    '2024-02-08',
    ['胸', '胸片'],
    '2024-02-08',
  ],
  [
    'uses the visit’s date if another text is pasted over a finding on a later day',
    { editing: true },
    '2024-02-08',
    ['胸片正常'],
    '2024-02-08',
  ],
])('%s', (_, state, followupDate, typed, expectedDate) => {
  // Makes 2024-03-08 today, which decides whether a stored visit is from the same day. Only `Date`
  // is faked, so real timers keep running.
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
  // The handler only dates a finding whose date has an origin, since the key `day` isn't the
  // examination date. Without this origin, no case could get the visit's date.
  const origin = { text: '', day: '2024-01-05' }
  form.load({ followupDate, finding: '心电图', day: '2024-01-05' }, { finding: origin, day: origin })
  for (const text of typed) form.set(field, 'finding', text, 'input')
  vi.useRealTimers()
  expect(form.record.day).toBe(expectedDate)
})
