/*
 * Checks how `useResidentChange` reacts when another name or ID number is entered into an open
 * form. The tests share one course: they create a form, run the composable in an effect scope,
 * state with `setBaseline` where the values come from, enter a resident with `form.fill`, and
 * await `confirmResident`. The result, the form's values and the leftover dialog answers then show
 * whether the values were kept, replaced or restored. `loadRecordFor` stands in for opening the
 * other resident's record, and often does nothing because the test is about something else.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { addMonths } from '@/common/dates'
import { installTestPlatform } from '@/platform/testing'
import type { FieldHandler, FormDefinition, FormRecord } from './types'
import { useForm } from './use-form'
import { type ResidentIdentity, useResidentChange, type ValueSource } from './use-resident-change'

const LI = { residentName: '李秀英', certNumId: '11010519491231002X', infoNum: 'L1' }
const WANG = { residentName: '王伟', certNumId: '110119197003150158', infoNum: 'W1' }

// The form opens with height 165, so 165 in the third column means that the doctor has changed
// nothing but the resident, and 170 is an edit. In the expected record, an empty height shows that
// a new record was loaded, because `loadRecordFor` blanks it.
it.each<
  [title: string, source: ValueSource, height: string, answer: string, isConfirmed: boolean, expected: object]
>([
  [
    'keeps typed values for another resident if the doctor confirms it',
    'typed',
    '170',
    'same',
    true,
    { ...WANG, height: '170' },
  ],
  [
    'discards typed values if the doctor begins a new record',
    'typed',
    '170',
    'new',
    false,
    { ...WANG, height: '' },
  ],
  [
    'restores the former resident if the doctor cancels',
    'typed',
    '170',
    'cancel',
    false,
    { ...LI, height: '170' },
  ],
  [
    'opens a new record without a question if nothing was changed',
    'copied',
    '165',
    '',
    false,
    { ...WANG, height: '' },
  ],
  [
    'never keeps copied values for another resident',
    'copied',
    '170',
    'same',
    false,
    { ...LI, height: '170' },
  ],
  [
    'opens a new record for another resident instead of reassigning an existing one that was found',
    'found',
    '170',
    'same',
    true,
    { ...WANG, height: '' },
  ],
  ['asks before it reassigns a stored record', 'stored', '165', 'same', true, { ...WANG, height: '165' }],
])('%s', async (_, source, height, answer, isConfirmed, expectedRecord) => {
  const { feedback } = installTestPlatform()
  feedback.answers = answer ? [answer] : []
  const form = useForm({ definition: { cards: [] }, record: { ...LI, height: '165' }, settings: () => ({}) })
  const loadRecordFor = async (resident: ResidentIdentity) => form.load({ ...WANG, ...resident, height: '' })
  // The scope owns the watchers and computed values that are created outside a component. `run` is
  // typed as possibly undefined, because an inactive scope runs nothing.
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, { name: '随访', residentKeys: ['infoNum'], loadRecordFor }),
  )!
  // Has to come before `fill`, so that the entered resident counts as a change from these values.
  residentTracker.setBaseline(source)
  form.fill({ ...WANG, height })
  expect(await residentTracker.confirmResident()).toBe(isConfirmed)
  // The empty answer list proves that the question was asked where an answer was queued. A missing
  // question would leave the answer behind.
  expect([form.record, feedback.answers]).toEqual([expectedRecord, []])
})

// The form has a name but no ID number, so the typed height 170 could belong to either resident.
// The answer `new` drops it, and 165 from the other record remains.
it('asks whom the entered values belong to before it opens another resident’s record', async () => {
  const { feedback } = installTestPlatform()
  feedback.answers = ['new']
  const record = { residentName: '李秀英', certNumId: '', height: '' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const loadRecordFor = async () => form.load({ ...WANG, height: '165' })
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, { name: '体检', hasRecord: () => true, loadRecordFor }),
  )!
  residentTracker.setBaseline('typed')
  form.fill({ ...WANG, height: '170' })
  await residentTracker.confirmResident()
  expect([form.record.height, feedback.answers]).toEqual(['165', []])
})

it('restores the values about a resident who is entered again after a typo', async () => {
  installTestPlatform()
  const record = { ...LI, currentAdd: '东岭村', sex: '2' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const residentKeys = ['infoNum', 'currentAdd', 'sex']
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, {
      name: '随访',
      residentKeys,
      needsNumber: true,
      loadRecordFor: async () => {},
    }),
  )!
  residentTracker.setBaseline('stored')
  // The first round enters a typo and clears the number, the second enters the right resident
  // again. `LI` brings its own `infoNum`, so `currentAdd` and `sex` are the values that really
  // have to be restored. Confirming after each round makes the tracker handle the typo before the
  // correction arrives.
  for (const resident of [{ residentName: '李秀英1', certNumId: '' }, LI]) {
    form.fill({ infoNum: '', currentAdd: '', sex: '', ...resident })
    expect(await residentTracker.confirmResident()).toBe(true)
  }
  expect(form.record).toEqual(record)
})

it('repeats the warning about an invalid ID number after the resident was changed', async () => {
  const { feedback } = installTestPlatform()
  const form = useForm({ definition: { cards: [] }, record: LI, settings: () => ({}) })
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, { name: '随访', loadRecordFor: async () => {} }),
  )!
  residentTracker.setBaseline('copied')
  // The number has 14 characters instead of 18. No answer is queued, because a copied record
  // without edits is replaced without a question.
  form.fill({ residentName: '王伟', certNumId: '11010519491231' })
  await residentTracker.confirmResident()
  // Both messages have to be in the last toast, since a separate one for the switch could hide the
  // warning.
  expect(feedback.toasts.at(-1)).toBe('已换成王伟的随访\n无效身份证号码，请检查下')
})

it('fills in values about a resident who is entered late, but keeps those that the doctor has typed', async () => {
  installTestPlatform()
  const record = { certNumId: '', height: '', weight: '', divisionId: '' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  // Height is offered as 165 although the doctor enters 162, so this value has to lose. The other
  // two meet empty fields.
  const findResidentValues = async () => ({ height: '165', weight: '70', divisionId: 'g1' })
  const onAutoFilled = vi.fn()
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, {
      name: '随访',
      findResidentValues,
      onAutoFilled,
      loadRecordFor: async () => {},
    }),
  )!
  residentTracker.setBaseline('typed')
  form.fill({ certNumId: WANG.certNumId, height: '162' })
  expect(await residentTracker.confirmResident()).toBe(true)
  expect(form.record).toMatchObject({ height: '162', weight: '70', divisionId: 'g1' })
  // Height is missing here because it wasn't filled in automatically. `useOpenRecord` adds the
  // reported values to its baseline, so a reported height would no longer count as the doctor's
  // change.
  expect(onAutoFilled).toHaveBeenCalledWith({ certNumId: WANG.certNumId, weight: '70', divisionId: 'g1' })
})

it.each<[when: string, formerResident: object, answers: string[]]>([
  ['as the first one', { residentName: '', certNumId: '' }, []],
  ['instead of another one', LI, ['same']],
])('opens the existing record of a resident who is entered %s', async (_, formerResident, answers) => {
  const { feedback } = installTestPlatform()
  feedback.answers = answers
  // `foundOn` is never edited, so it must not be among the entered values that are passed on.
  const record = { ...formerResident, height: '', foundOn: '2026-05-06' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const loadRecordFor = vi.fn()
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, {
      name: '专档',
      residentKeys: ['infoNum'],
      hasRecord: () => true,
      loadRecordFor,
    }),
  )!
  residentTracker.setBaseline('typed')
  form.fill({ ...WANG, height: '162' })
  // False although the doctor answered `same`: another record was opened, so the one that was open
  // is not confirmed.
  expect(await residentTracker.confirmResident()).toBe(false)
  // The resident is passed as name and number. `infoNum` is one of the `residentKeys`, so it
  // appears neither there nor among the entered values.
  const { infoNum, ...identity } = WANG
  expect(loadRecordFor).toHaveBeenCalledExactlyOnceWith(identity, { height: '162' })
})

it('ignores the values about a resident if another one was entered during the search', async () => {
  installTestPlatform()
  const form = useForm({
    definition: { cards: [] },
    record: { certNumId: '', height: '' },
    settings: () => ({}),
  })
  // Keeps the pending searches by ID number, so that the test decides when each one is answered.
  const resolvers: Record<string, (residentValues: FormRecord) => void> = {}
  const findResidentValues = (certNumId: string) =>
    new Promise<FormRecord>((resolve) => {
      resolvers[certNumId] = resolve
    })
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, { name: '随访', findResidentValues, loadRecordFor: async () => {} }),
  )!
  residentTracker.setBaseline('typed')
  form.fill({ certNumId: LI.certNumId })
  // Not awaited, because this search stays open until the test answers it below.
  void residentTracker.confirmResident()
  await vi.waitFor(() => expect(resolvers).toHaveProperty(LI.certNumId))
  form.fill({ certNumId: WANG.certNumId })
  const confirmation = residentTracker.confirmResident()
  // The late answer for the first resident arrives while the second is already entered. Height 150
  // must not reach the form.
  resolvers[LI.certNumId]!({ height: '150' })
  // The second search may not have started yet. Calling its missing resolver throws, and `waitFor`
  // tries again until it exists.
  await vi.waitFor(() => resolvers[WANG.certNumId]!({ height: '175' }))
  expect([await confirmation, form.record]).toEqual([true, { certNumId: WANG.certNumId, height: '175' }])
})

it.each<
  [title: string, source: ValueSource, former: object, entered: object, answers: string[], dates: string[]]
>([
  ['updates the dates if the page was opened last year', 'typed', {}, {}, [], ['2027-01-02', '2027-04-02']],
  [
    'keeps a date that the doctor has selected',
    'typed',
    {},
    { visitDay: '2026-12-30' },
    [],
    ['2026-12-30', ''],
  ],
  ['keeps the dates of a saved record', 'stored', {}, {}, [], ['2026-12-31', '']],
  [
    'keeps the dates if the record already had a resident',
    'typed',
    LI,
    { height: '170' },
    ['same'],
    ['2026-12-31', ''],
  ],
])('%s', async (_, source, formerResident, enteredValues, answers, expectedDates) => {
  // Only `Date` is faked, so real timers still drive anything that waits. Months count from 0: the
  // page opens on 31 December 2026, and the clock later moves to 2 January 2027.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 31, 17) })
  onTestFinished(() => void vi.useRealTimers())
  installTestPlatform().feedback.answers = answers
  // Shows whether the change handler ran: a visit day moved to 2027-01-02 gives 2027-04-02. Where
  // the visit day is kept or entered through `fill`, `nextDay` stays empty.
  const updateNextDay: FieldHandler = (form, day) => form.fill({ nextDay: addMonths(String(day), 3) })
  const definition: FormDefinition = {
    cards: [
      { title: '', fields: [{ kind: 'date', label: '', key: 'visitDay', on: { change: updateNextDay } }] },
    ],
  }
  const record = {
    residentName: '',
    certNumId: '',
    ...formerResident,
    visitDay: '2026-12-31',
    nextDay: '',
    height: '',
  }
  const form = useForm({ definition, record, settings: () => ({}) })
  const residentTracker = effectScope().run(() =>
    useResidentChange(form, { name: '随访', loadRecordFor: async () => {} }),
  )!
  residentTracker.setBaseline(source)
  // The day changes after the baseline was set and before the resident is entered, as on a page
  // left open overnight.
  vi.setSystemTime(new Date(2027, 0, 2, 8))
  form.fill({ ...WANG, ...enteredValues })
  expect(await residentTracker.confirmResident()).toBe(true)
  expect([form.record.visitDay, form.record.nextDay]).toEqual(expectedDates)
})
