/*
 * Runs the import of earlier values against real forms and stored visits, from loading the list to
 * the changed record. Each test opens a form, awaits `loadVisits`, sets `selectedKeys`, calls
 * `importSelected` and then compares the form's record or origins. The order matters: selecting a
 * visit reads its data and resets the selected keys, so tests that need other stored data edit the
 * row first, and keys are set only after loading. The last two tests cover loads that overlap or
 * become outdated.
 */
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
  const createVisit = (id: number, type: number, followupDate: number, data: object) => ({
    ...{ id, type, followupDate, certNumId: RESIDENT, data: JSON.stringify(data) },
  })
  // The dates are in milliseconds, because none is below 1e12. Visit 1 is the newest (3e12 is
  // 2065-01-24), then come visit 2 (2033-05-18) and visit 3.
  await addModel('followUp', [
    createVisit(1, 1, 3e12, { height: '161', weight: '61', followupDate: '2065-01-24' }),
    createVisit(2, 2, 2e12, { currentWeight: '60', bloodPressure: '140' }),
    createVisit(3, 2, 1e12, { currentWeight: '59' }),
  ])
})

const kinds = { diabetes: diabetesVisit, general: generalVisit, hypertension: hypertensionVisit }

/**
 * Opens a form with its earlier visits outside a component, which is why the computed values and
 * the watcher need an effect scope. The ID number is in lower case, so visits are found only if it
 * is normalized. `hasLimits` switches the automatic visit class on or off.
 */
function openForm(module: keyof typeof kinds, hasLimits = true, record: FormRecord = {}) {
  const certNumId = ref(RESIDENT.toLowerCase())
  const kind = kinds[module]
  const settings = () => ({ followupClass: { value: hasLimits, fasBdGluMg: 7 } })
  const form = useForm({ definition: kind.form, record, settings })
  const earlierVisits = effectScope().run(() =>
    useEarlierVisits(
      form,
      kind,
      () => ({ record, origins: {} }),
      () => certNumId.value,
    ),
  )!
  return { form, certNumId, ...earlierVisits }
}

it('selects the last visit of the same kind, or else the last one of any kind', async () => {
  const diabetes = openForm('diabetes')
  await diabetes.loadVisits()
  // Visit 1 is newer, but visit 2 is the latest of the form's own kind. The general form has no
  // visit of its own kind, so it falls back to the first in the list.
  expect([diabetes.kinds.value, diabetes.selectedVisit.value?.id]).toEqual([['diabetes', 'hypertension'], 2])
  const general = openForm('general')
  await general.loadVisits()
  expect([general.kinds.value, general.selectedVisit.value?.id]).toEqual([['hypertension', 'diabetes'], 1])
})

it('imports the selected values, and shows which day they are from', async () => {
  const { form, selectedKeys, loadVisits, importSelected } = openForm('general')
  await loadVisits()
  // Weight can be imported too, but it isn't preselected.
  expect(selectedKeys.value).toEqual(['height'])
  selectedKeys.value = ['height', 'weight']
  expect(importSelected()).toBe(2)
  expect(form.record).toEqual({ height: '161', weight: '61' })
  expect(form.origins.weight?.day).toBe('2065-01-24')
})

it('doesn’t mark a value as copied if the visit already has the same one', async () => {
  const { form, selectedKeys, loadVisits, importSelected } = openForm('general', true, { height: '161' })
  await loadVisits()
  selectedKeys.value = ['height', 'weight']
  expect(importSelected()).toBe(2)
  // Height has no origin and is equal, so it is skipped and stays this visit's own value. The
  // count still includes it.
  expect(form.origins).toEqual({ weight: { text: '1月24日', day: '2065-01-24' } })
  // Values of another visit on the same day count as current, too.
  form.fill({ followupDate: '2065-01-24' })
  // The weight is equal too, but it has an origin, so it is filled in again. Both visits now have
  // the same day, which removes the origin.
  expect(importSelected()).toBe(2)
  expect(form.origins).toEqual({})
})

it.each([
  { what: 'this visit, and keeps the weight’s origin', editing: true, weightFrom: '2033-03-05' },
  {
    what: 'another visit of the same day, and removes the weight’s origin',
    editing: false,
    weightFrom: undefined,
  },
])('imports the date of a finding from $what', async ({ editing, weightFrom }) => {
  const storedRecord = { currentWeight: '60', dailySmokingNum: '20', glyHemo: '6.8', checkDate: '2033-03-05' }
  await editModel('followUp', 'id = 2', { data: JSON.stringify(storedRecord) })
  const record = { ...storedRecord, followupDate: '2033-05-18' }
  const { form, selectableKeys, selectedKeys, loadVisits, importSelected } = openForm(
    'diabetes',
    true,
    record,
  )
  form.state.editing = editing
  const earlierOrigin = { text: '3月5日', day: '2033-03-05' }
  // The form lacks only `checkDate`, so the expected record is reached only if the import puts it
  // back. The weight is equal but has an origin: while editing, the selected visit counts as this
  // same visit and the weight is skipped; otherwise it is filled in again and loses its origin.
  form.load({ ...record, checkDate: '' }, { currentWeight: earlierOrigin, glyHemo: earlierOrigin })
  await loadVisits()
  selectedKeys.value = selectableKeys.value
  importSelected()
  expect(form.record).toEqual(record)
  expect(form.origins.currentWeight?.day).toBe(weightFrom)
})

it('doesn’t import the date of an examination without a finding', async () => {
  await editModel('followUp', 'id = 1', { data: '{"otherSigns":"无","checkDate":"2065-01-24"}' })
  const currentRecord = { followupDate: '2065-02-01', checkDate: '2065-02-01' }
  const { form, selectedKeys, loadVisits, importSelected } = openForm('hypertension', true, currentRecord)
  await loadVisits()
  // The earlier visit's `checkDate` must not replace the current one, because no finding comes
  // with it.
  selectedKeys.value = ['otherSigns']
  importSelected()
  expect(form.record).toEqual({ ...currentRecord, otherSigns: '无' })
})

it('updates the visit class only if a glucose value is imported', async () => {
  await editModel('followUp', 'id = 2', { data: '{"fasBdGluMg":"9.1","currentWeight":"60"}' })
  const { form, selectedKeys, loadVisits, importSelected } = openForm('diabetes')
  form.fill({ followupClass: '1' })
  await loadVisits()
  // The weight has to come first: both passes use the same form, and the class would already be 2
  // after the glucose value of 9.1, which is above the limit of 7.
  for (const [key, followupClass] of [
    ['currentWeight', '1'],
    ['fasBdGluMg', '2'],
  ] as const) {
    selectedKeys.value = [key]
    importSelected()
    expect(form.record).toMatchObject({ followupClass })
  }
})

it.each([
  { what: 'if the server sends no limits', hasLimits: false, chosen: '2', earlier: '' },
  {
    what: 'if the class is imported, and the server sends no limits',
    hasLimits: false,
    chosen: '',
    earlier: '2',
  },
  { what: 'if the class stands for an adverse reaction', hasLimits: true, chosen: '3', earlier: '' },
])(
  'doesn’t derive the visit class from an imported glucose value $what',
  async ({ hasLimits, chosen, earlier }) => {
    const data = JSON.stringify({ fasBdGluMg: '9.1', followupClass: earlier })
    await editModel('followUp', 'id = 2', { data })
    const { form, selectedKeys, loadVisits, importSelected } = openForm('diabetes', hasLimits)
    form.fill({ followupClass: chosen })
    await loadVisits()
    selectedKeys.value = ['fasBdGluMg', 'followupClass']
    importSelected()
    // A class that the doctor chose stays as it is, and an empty one takes the imported class.
    // Neither may be replaced by one calculated from 9.1.
    expect(form.record).toMatchObject({ fasBdGluMg: '9.1', followupClass: chosen || earlier })
  },
)

it('keeps a value that is measured while the doctor selects values to import', async () => {
  const { form, selectableKeys, selectedKeys, loadVisits, importSelected } = openForm('diabetes')
  await loadVisits()
  selectedKeys.value = selectableKeys.value
  expect(selectedKeys.value).toEqual(['bloodPressure', 'currentWeight'])
  // The measurement arrives after the selection. The list of importable values is computed again,
  // so the blood pressure is no longer selectable and only the weight is counted.
  form.enterValues({ bloodPressure: '151', bloodPressureTwo: '92' }, '10:32 血压计测得')
  expect(importSelected()).toBe(1)
  expect(form.record).toMatchObject({ bloodPressure: '151', currentWeight: '60' })
})

it('shows the visit that was selected last, even if it loads first', async () => {
  const { visits, selectVisit, loadVisits, items } = openForm('diabetes')
  await loadVisits()
  const [newest, , oldest] = visits.value
  // Kept before the spy replaces it, so that the mock can pass the delayed statement on to the
  // real query.
  const query = platform.sqlite.query
  vi.spyOn(platform.sqlite, 'query').mockImplementationOnce(async (...statement) => {
    await new Promise((resolve) => setTimeout(resolve, 20))
    return query(...statement)
  })
  // Only the first query is delayed, so the newest visit's data arrives after the oldest visit's.
  // It must be dropped, because another visit is selected by then. The preview 59 is the oldest
  // visit's weight.
  await Promise.all([selectVisit(newest), selectVisit(oldest)])
  expect(items.value?.map(({ preview }) => preview)).toEqual(['59'])
})

it('discards the earlier visits if the resident changes while they load', async () => {
  const { certNumId, visits, items, loadVisits, importSelected } = openForm('diabetes')
  const loading = loadVisits()
  certNumId.value = ''
  // The watcher runs only in the next tick. It raises the load number, so the pending load finds
  // itself outdated and doesn't store its visits.
  await nextTick()
  await loading
  expect([visits.value, items.value, importSelected()]).toEqual([[], undefined, 0])
})
