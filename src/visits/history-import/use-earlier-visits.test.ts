import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { addModel, editModel, initTable, openDatabase } from '@/database/connection'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { diabetesVisit } from '@/modules/diabetes/kind'
import { generalVisit } from '@/modules/general/kind'
import { hypertensionVisit } from '@/modules/hypertension/kind'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { useEarlierVisits } from './use-earlier-visits'

const RESIDENT = '11011919480315012X'

beforeEach(async () => {
  installTestPlatform()
  await openDatabase()
  await initTable('followUp')
  await initTable('commonFollowUp')
  const visit = (id: number, type: number, followupDate: number, data: object) => ({
    ...{ id, type, followupDate, certNumId: RESIDENT, data: JSON.stringify(data) },
  })
  await addModel('followUp', [
    visit(1, 1, 3e12, { height: '161', weight: '61', followupDate: '2065-01-24' }),
    visit(2, 2, 2e12, { currentWeight: '60', bloodPressure: '140' }),
    visit(3, 2, 1e12, { currentWeight: '59' }),
  ])
})

const kinds = { diabetes: diabetesVisit, general: generalVisit, hypertension: hypertensionVisit }

function open(module: keyof typeof kinds, hasLimits = true, record: FormRecord = {}) {
  const certNumId = ref(RESIDENT.toLowerCase())
  const kind = kinds[module]
  const settings = () => ({ followupClass: { value: hasLimits, fasBdGluMg: 7 } })
  const form = useForm({ definition: kind.form, record, settings })
  const visits = effectScope().run(() =>
    useEarlierVisits(
      form,
      kind,
      () => ({ record, origins: {} }),
      () => certNumId.value,
    ),
  )!
  return { form, certNumId, ...visits }
}

it('begins with the last visit of the same kind, else with the last one', async () => {
  const diabetes = open('diabetes')
  await diabetes.load()
  expect([diabetes.kinds.value, diabetes.chosen.value?.id]).toEqual([['diabetes', 'hypertension'], 2])
  const general = open('general')
  await general.load()
  expect([general.kinds.value, general.chosen.value?.id]).toEqual([['hypertension', 'diabetes'], 1])
})

it('puts what is ticked into the form, and says from which day it is', async () => {
  const { form, ticked, load, take } = open('general')
  await load()
  expect(ticked.value).toEqual(['height'])
  ticked.value = ['height', 'weight']
  expect(take()).toBe(2)
  expect(form.record).toEqual({ height: '161', weight: '61' })
  expect(form.origins.weight?.day).toBe('2065-01-24')
})

it('leaves what was said today of today, also where an earlier visit says the same', async () => {
  const { form, ticked, load, take } = open('general', true, { height: '161' })
  await load()
  ticked.value = ['height', 'weight']
  expect(take()).toBe(2)
  expect(form.origins).toEqual({ weight: { text: '1月24日', day: '2065-01-24' } })
  // Taken over from another visit of that day, it is of that day, too.
  form.fill({ followupDate: '2065-01-24' })
  expect(take()).toBe(2)
  expect(form.origins).toEqual({})
})

it.each([
  { what: 'the open visit itself', editing: true, weightFrom: '2033-03-05' },
  { what: 'another visit of that day', editing: false, weightFrom: undefined },
])(
  'brings back the day of a finding, and says of $what from when a weight is',
  async ({ editing, weightFrom }) => {
    const stored = { currentWeight: '60', dailySmokingNum: '20', glyHemo: '6.8', checkDate: '2033-03-05' }
    await editModel('followUp', 'id = 2', { data: JSON.stringify(stored) })
    const record = { ...stored, followupDate: '2033-05-18' }
    const { form, free, ticked, load, take } = open('diabetes', true, record)
    form.state.editing = editing
    const earlier = { text: '3月5日', day: '2033-03-05' }
    form.load({ ...record, checkDate: '' }, { currentWeight: earlier, glyHemo: earlier })
    await load()
    ticked.value = free.value
    take()
    expect(form.record).toEqual(record)
    expect(form.origins.currentWeight?.day).toBe(weightFrom)
  },
)

it('takes over no day on which nothing was found, which the next finding would get', async () => {
  await editModel('followUp', 'id = 1', { data: '{"otherSigns":"无","checkDate":"2065-01-24"}' })
  const today = { followupDate: '2065-02-01', checkDate: '2065-02-01' }
  const { form, ticked, load, take } = open('hypertension', true, today)
  await load()
  ticked.value = ['otherSigns']
  take()
  expect(form.record).toEqual({ ...today, otherSigns: '无' })
})

it('judges the glucose that is taken over, and nothing else', async () => {
  await editModel('followUp', 'id = 2', { data: '{"fasBdGluMg":"9.1","currentWeight":"60"}' })
  const { form, ticked, load, take } = open('diabetes')
  form.fill({ followupClass: '1' })
  await load()
  for (const [key, followupClass] of [
    ['currentWeight', '1'],
    ['fasBdGluMg', '2'],
  ] as const) {
    ticked.value = [key]
    take()
    expect(form.record).toMatchObject({ followupClass })
  }
})

it.each([
  { what: 'without limits', hasLimits: false, chosen: '2', earlier: '' },
  { what: 'without limits, taken over', hasLimits: false, chosen: '', earlier: '2' },
  { what: 'for a reaction', hasLimits: true, chosen: '3', earlier: '' },
])('leaves the doctor’s own class $what', async ({ hasLimits, chosen, earlier }) => {
  const data = JSON.stringify({ fasBdGluMg: '9.1', followupClass: earlier })
  await editModel('followUp', 'id = 2', { data })
  const { form, ticked, load, take } = open('diabetes', hasLimits)
  form.fill({ followupClass: chosen })
  await load()
  ticked.value = ['fasBdGluMg', 'followupClass']
  take()
  expect(form.record).toMatchObject({ fasBdGluMg: '9.1', followupClass: chosen || earlier })
})

it('leaves alone what a device measures while the doctor chooses', async () => {
  const { form, free, ticked, load, take } = open('diabetes')
  await load()
  ticked.value = free.value
  expect(ticked.value).toEqual(['bloodPressure', 'currentWeight'])
  form.enterValues({ bloodPressure: '151', bloodPressureTwo: '92' }, '10:32 血压计测得')
  expect(take()).toBe(1)
  expect(form.record).toMatchObject({ bloodPressure: '151', currentWeight: '60' })
})

it('shows the visit that was chosen last, whichever answers first', async () => {
  const { visits, choose, load, items } = open('diabetes')
  await load()
  const [newest, , oldest] = visits.value
  const query = platform.sqlite.query
  vi.spyOn(platform.sqlite, 'query').mockImplementationOnce(async (...statement) => {
    await new Promise((resolve) => setTimeout(resolve, 20))
    return query(...statement)
  })
  await Promise.all([choose(newest), choose(oldest)])
  expect(items.value?.map(({ preview }) => preview)).toEqual(['59'])
})

it('forgets the visits of a resident who is no longer the one', async () => {
  const { certNumId, visits, items, load, take } = open('diabetes')
  const loading = load()
  certNumId.value = ''
  await nextTick()
  await loading
  expect([visits.value, items.value, take()]).toEqual([[], undefined, 0])
})
