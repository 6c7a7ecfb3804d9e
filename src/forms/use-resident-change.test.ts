import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { addMonths } from '@/common/dates'
import { installTestPlatform } from '@/platform/testing'
import type { FieldHandler, FormDefinition, FormRecord } from './types'
import { useForm } from './use-form'
import { type ResidentIdentity, useResidentChange, type ValueSource } from './use-resident-change'

const LI = { residentName: '李秀英', certNumId: '11010519491231002X', infoNum: 'L1' }
const WANG = { residentName: '王伟', certNumId: '110119197003150158', infoNum: 'W1' }

it.each<[what: string, origin: ValueSource, height: string, answer: string, settled: boolean, left: object]>([
  ['what was typed can be about the other one', 'typed', '170', 'same', true, { ...WANG, height: '170' }],
  ['or goes', 'typed', '170', 'new', false, { ...WANG, height: '' }],
  ['or the doctor thinks better of it', 'typed', '170', 'cancel', false, { ...LI, height: '170' }],
  ['nothing is asked while nothing was written', 'copied', '165', '', false, { ...WANG, height: '' }],
  ['what came from one is kept for nobody else', 'copied', '170', 'same', false, { ...LI, height: '170' }],
  [
    'one that was found by a name stays its resident’s',
    'found',
    '170',
    'same',
    true,
    { ...WANG, height: '' },
  ],
  ['a stored record is never given away silently', 'stored', '165', 'same', true, { ...WANG, height: '165' }],
])('%s', async (_, origin, height, answer, isSettled, left) => {
  const { feedback } = installTestPlatform()
  feedback.answers = answer ? [answer] : []
  const form = useForm({ definition: { cards: [] }, record: { ...LI, height: '165' }, settings: () => ({}) })
  const beginFor = async (person: ResidentIdentity) => form.load({ ...WANG, ...person, height: '' })
  const change = effectScope().run(() =>
    useResidentChange(form, { name: '随访', residentKeys: ['infoNum'], loadRecordFor: beginFor }),
  )!
  change.setBaseline(origin)
  form.fill({ ...WANG, height })
  expect(await change.confirmResident()).toBe(isSettled)
  expect([form.record, feedback.answers]).toEqual([left, []])
})

it('asks whose it is before it goes on with a record that somebody else has', async () => {
  const { feedback } = installTestPlatform()
  feedback.answers = ['new']
  const record = { residentName: '李秀英', certNumId: '', height: '' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const beginFor = async () => form.load({ ...WANG, height: '165' })
  const change = effectScope().run(() =>
    useResidentChange(form, { name: '体检', hasRecord: () => true, loadRecordFor: beginFor }),
  )!
  change.setBaseline('typed')
  form.fill({ ...WANG, height: '170' })
  await change.confirmResident()
  expect([form.record.height, feedback.answers]).toEqual(['165', []])
})

it('knows as much as before of a resident who is named again after a slip', async () => {
  installTestPlatform()
  const record = { ...LI, currentAdd: '东岭村', sex: '2' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const about = ['infoNum', 'currentAdd', 'sex']
  const change = effectScope().run(() =>
    useResidentChange(form, {
      name: '随访',
      residentKeys: about,
      needsNumber: true,
      loadRecordFor: async () => {},
    }),
  )!
  change.setBaseline('stored')
  for (const named of [{ residentName: '李秀英1', certNumId: '' }, LI]) {
    form.fill({ infoNum: '', currentAdd: '', sex: '', ...named })
    expect(await change.confirmResident()).toBe(true)
  }
  expect(form.record).toEqual(record)
})

it('says with whose record it is that their ID number can’t be right', async () => {
  const { feedback } = installTestPlatform()
  const form = useForm({ definition: { cards: [] }, record: LI, settings: () => ({}) })
  const change = effectScope().run(() =>
    useResidentChange(form, { name: '随访', loadRecordFor: async () => {} }),
  )!
  change.setBaseline('copied')
  form.fill({ residentName: '王伟', certNumId: '11010519491231' })
  await change.confirmResident()
  expect(feedback.toasts.at(-1)).toBe('已换成王伟的随访\n无效身份证号码，请检查下')
})

it('adds what is known of a resident who is named late, and keeps what was measured before', async () => {
  installTestPlatform()
  const record = { certNumId: '', height: '', weight: '', divisionId: '' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const knownOf = async () => ({ height: '165', weight: '70', divisionId: 'g1' })
  const learned = vi.fn()
  const change = effectScope().run(() =>
    useResidentChange(form, {
      name: '随访',
      findResidentValues: knownOf,
      onAutoFilled: learned,
      loadRecordFor: async () => {},
    }),
  )!
  change.setBaseline('typed')
  form.fill({ certNumId: WANG.certNumId, height: '162' })
  expect(await change.confirmResident()).toBe(true)
  expect(form.record).toMatchObject({ height: '162', weight: '70', divisionId: 'g1' })
  expect(learned).toHaveBeenCalledWith({ certNumId: WANG.certNumId, weight: '70', divisionId: 'g1' })
})

it.each<[named: string, before: object, answers: string[]]>([
  ['first', { residentName: '', certNumId: '' }, []],
  ['in place of another', LI, ['same']],
])('goes on with the one record that a resident has who is named %s', async (_, before, answers) => {
  const { feedback } = installTestPlatform()
  feedback.answers = answers
  const record = { ...before, height: '', foundOn: '2026-05-06' }
  const form = useForm({ definition: { cards: [] }, record, settings: () => ({}) })
  const beginFor = vi.fn()
  const change = effectScope().run(() =>
    useResidentChange(form, {
      name: '专档',
      residentKeys: ['infoNum'],
      hasRecord: () => true,
      loadRecordFor: beginFor,
    }),
  )!
  change.setBaseline('typed')
  form.fill({ ...WANG, height: '162' })
  expect(await change.confirmResident()).toBe(false)
  const { infoNum, ...named } = WANG
  expect(beginFor).toHaveBeenCalledExactlyOnceWith(named, { height: '162' })
})

it('gives a resident nothing of the one who was named just before and is still being looked up', async () => {
  installTestPlatform()
  const form = useForm({
    definition: { cards: [] },
    record: { certNumId: '', height: '' },
    settings: () => ({}),
  })
  const answers: Record<string, (known: FormRecord) => void> = {}
  const knownOf = (certNumId: string) =>
    new Promise<FormRecord>((resolve) => {
      answers[certNumId] = resolve
    })
  const change = effectScope().run(() =>
    useResidentChange(form, { name: '随访', findResidentValues: knownOf, loadRecordFor: async () => {} }),
  )!
  change.setBaseline('typed')
  form.fill({ certNumId: LI.certNumId })
  void change.confirmResident()
  await vi.waitFor(() => expect(answers).toHaveProperty(LI.certNumId))
  form.fill({ certNumId: WANG.certNumId })
  const settled = change.confirmResident()
  answers[LI.certNumId]!({ height: '150' })
  await vi.waitFor(() => answers[WANG.certNumId]!({ height: '175' }))
  expect([await settled, form.record]).toEqual([true, { certNumId: WANG.certNumId, height: '175' }])
})

it.each<
  [what: string, origin: ValueSource, before: object, chosen: object, answers: string[], dates: string[]]
>([
  ['that nobody was named in is dated today', 'typed', {}, {}, [], ['2027-01-02', '2027-04-02']],
  [
    'keeps the day that the doctor has chosen',
    'typed',
    {},
    { visitDay: '2026-12-30' },
    [],
    ['2026-12-30', ''],
  ],
  ['keeps its day once it was saved', 'stored', {}, {}, [], ['2026-12-31', '']],
  [
    'keeps the day of the resident whom it was begun for',
    'typed',
    LI,
    { height: '170' },
    ['same'],
    ['2026-12-31', ''],
  ],
])('a page from the year before %s', async (_, origin, before, chosen, answers, dates) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 31, 17) })
  onTestFinished(() => void vi.useRealTimers())
  installTestPlatform().feedback.answers = answers
  const next: FieldHandler = (form, day) => form.fill({ nextDay: addMonths(String(day), 3) })
  const table: FormDefinition = {
    cards: [{ title: '', fields: [{ kind: 'date', label: '', key: 'visitDay', on: { change: next } }] }],
  }
  const record = {
    residentName: '',
    certNumId: '',
    ...before,
    visitDay: '2026-12-31',
    nextDay: '',
    height: '',
  }
  const form = useForm({ definition: table, record, settings: () => ({}) })
  const change = effectScope().run(() =>
    useResidentChange(form, { name: '随访', loadRecordFor: async () => {} }),
  )!
  change.setBaseline(origin)
  vi.setSystemTime(new Date(2027, 0, 2, 8))
  form.fill({ ...WANG, ...chosen })
  expect(await change.confirmResident()).toBe(true)
  expect([form.record.visitDay, form.record.nextDay]).toEqual(dates)
})
