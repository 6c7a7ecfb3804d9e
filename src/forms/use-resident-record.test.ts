import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { stackedPageKey } from '@/navigation/page'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { RecordDeletedError } from '@/records/refusal'
import { mergeEdit } from '@/records/store-record'
import { required } from './checks'
import { readInterruptedForms } from './interrupted'
import { residentIdentityFields } from './resident-boxes'
import type { Form, FormDefinition, FormRecord } from './types'
import { useForm } from './use-form'
import { useResidentRecord } from './use-resident-record'

const table: FormDefinition = {
  cards: [
    { title: '居民', tab: '基本', fields: [{ kind: 'text', label: '姓名', key: 'name' }] },
    {
      title: '病史',
      tab: '健康',
      fields: [
        { kind: 'text', label: '疾病', key: 'disease' },
        { kind: 'text', label: '其他疾病', key: 'other', show: { key: 'disease', is: '其他' } },
      ],
    },
  ],
}

interface Course {
  isNew?: boolean
  query?: PageQuery
  /** Which the resident who is named has already. */
  own?: FormRecord
  duringOpening?: (form: Form) => Promise<void>
  duringSave?: (record: FormRecord) => void
}

async function openPage(
  stored: FormRecord | undefined,
  { isNew = false, query, own, duringOpening = async () => {}, duringSave = () => {} }: Course = {},
) {
  const { visibility } = installTestPlatform()
  await platform.navigation.open('/pages/list')
  await platform.navigation.open('/pages/record', query)
  const page: StackedPage = { ...platform.navigation.pages().at(-1)!, component: {}, hooks: [] }
  const form = useForm({ definition: table, record: {}, settings: () => ({}) })
  const row = { record: stored ?? {} }
  const read = async () => {
    await duringOpening(form)
    if (!stored) throw new RecordDeletedError('可能已被删除')
    return { record: { ...row.record }, ...(!isNew && { id: 7 }) }
  }
  const save = vi.fn(async (edit) => {
    duringSave(form.record)
    row.record = mergeEdit(edit, row.record)
    return { id: 7, record: row.record, read: row.record }
  })
  const use = () =>
    useResidentRecord({
      form,
      name: '档案',
      tabs: ['基本', '健康'],
      open: read,
      ...(own && { residentChange: { hasRecord: () => true }, openFor: () => ({ id: 8, record: own }) }),
      rules: () => ({ disease: required('疾病不能为空') }),
      save,
    })
  const app = createApp({}).provide(stackedPageKey, page)
  const record = app.runWithContext(() => effectScope().run(use)!)
  await vi.waitFor(() => expect(record.loading.value).toBe(false))
  const show = () => page.hooks.map((hooks) => hooks.show?.())
  return { ...record, form, row, save, show, visibility, guard: findPageGuard(page)! }
}

it('reads what another page has changed beneath it, and leaves what the doctor has begun', async () => {
  const { form, row, show, guard, saveFormData } = await openPage({
    name: '李秀英',
    phone: '139',
    disease: '无',
  })
  row.record = { ...row.record, name: '李秀兰' }
  show()
  await vi.waitFor(() => expect(form.record.name).toBe('李秀兰'))
  expect(guard.hasUnsavedChanges()).toBe(false)
  form.fill({ phone: '138' })
  row.record = { ...row.record, disease: '高血压', phone: '137' }
  show()
  await vi.waitFor(() => expect(form.record).toEqual({ name: '李秀兰', phone: '138', disease: '高血压' }))
  expect(guard.hasUnsavedChanges()).toBe(true)
  await saveFormData()
  expect(row.record).toEqual(form.record)
})

it('takes nothing that would be lost once its record is there', async () => {
  const locked: unknown[] = []
  const duringOpening = async ({ state }: Form) => void locked.push(state.locked)
  const { form } = await openPage({ name: '李秀英' }, { duringOpening })
  expect([...locked, form.state.locked]).toEqual([true, false])
})

it('closes when its record was deleted just before, instead of beginning another one', async () => {
  const routes = () => platform.navigation.pages().map(({ route }) => route)
  await openPage(undefined)
  await vi.waitFor(() => expect(routes()).toEqual(['pages/list']))
  // Whoever has gone on by then stays there.
  await openPage(undefined, { duringOpening: () => platform.navigation.open('/pages/other') })
  await new Promise((resolve) => setTimeout(resolve))
  expect(routes()).toEqual(['pages/list', 'pages/record', 'pages/other'])
})

it('opens the tab on which something is missing', async () => {
  const { tab, form, save, saveFormData } = await openPage({ name: '李秀英', disease: '' })
  expect([await saveFormData(), tab.value, save.mock.calls.length]).toEqual([false, '健康', 0])
  expect(form.errors).toEqual({ disease: '疾病不能为空' })
})

it('still has to save what is typed during a save along the way', async () => {
  const duringSave = (record: FormRecord) => {
    record.name = '李秀兰'
  }
  const {
    form,
    row,
    saveInterim: store,
    guard,
  } = await openPage({ name: '李秀英', disease: '无' }, { duringSave })
  form.fill({ disease: '高血压' })
  expect(await store({ successMessage: '' })).toBe(true)
  expect(row.record).toEqual({ name: '李秀英', disease: '高血压' })
  expect([form.record.name, guard.hasUnsavedChanges()]).toEqual(['李秀兰', true])
})

it('stores no text that an answer hides, and keeps it in the form until then', async () => {
  const stored = { name: '李秀英', disease: '其他', other: '哮喘' }
  const { form, row, visibility, guard, saveFormData } = await openPage(stored)
  form.fill({ other: '支气管哮喘' })
  form.fill({ disease: '无' })
  visibility.emit('hide')
  expect(readInterruptedForms()[0]?.changes.record).toEqual({ disease: '无', other: '支气管哮喘' })
  expect(form.record.other).toBe('支气管哮喘')
  await saveFormData()
  expect([row.record, form.record]).toEqual(Array(2).fill({ ...stored, disease: '无', other: '' }))

  form.fill({ disease: '其他', other: '痛风' })
  expect(guard.hasUnsavedChanges()).toBe(true)
  form.fill({ disease: '无' })
  expect(guard.hasUnsavedChanges()).toBe(false)
})

it.each([
  ['keeps in a stored record', false, '哮喘'],
  ['repeats in no new record', true, ''],
])('%s a text that an answer hid from the start', async (_, isNew, other) => {
  const { form, row, guard, saveFormData } = await openPage({ disease: '无', other: '哮喘' }, { isNew })
  expect(guard.hasUnsavedChanges()).toBe(false)
  form.fill({ name: '李秀英' })
  await saveFormData()
  expect(row.record).toEqual({ name: '李秀英', disease: '无', other })
})

it('leaves nothing of the resident for whom it was begun beside another ID number', async () => {
  const { form } = await openPage({ residentName: '李秀英', certNumId: 'A' }, { isNew: true })
  form.set(residentIdentityFields[1]!, 'certNumId', 'B', 'input')
  expect(form.record).toEqual({ residentName: '', certNumId: 'B' })
})

it('says at once that an ID number can’t be right, and keeps it', async () => {
  const { form } = await openPage({ residentName: '李秀英' }, { isNew: true })
  const { feedback } = installTestPlatform()
  residentIdentityFields[1]!.settle?.(form, '110105491231002 ')
  expect(form.record.certNumId).toBe('110105491231002')
  expect(feedback.toasts).toEqual(['无效身份证号码，请检查下'])
})

const LI = { name: '李秀英', phone: '139', disease: '无' }

it.each<[what: string, isNew: boolean, byThen: FormRecord | undefined, record: FormRecord, id?: number]>([
  ['a new record', true, { name: '' }, { ...LI, phone: '138' }],
  [
    'one that others have changed',
    false,
    { ...LI, name: '李秀兰' },
    { ...LI, name: '李秀兰', phone: '138' },
    7,
  ],
  ['one that was deleted since, as a new one', false, undefined, { ...LI, phone: '138' }],
])('goes on with %s after the device has closed the application', async (_, isNew, byThen, record, id) => {
  const before = await openPage(LI, { isNew })
  before.visibility.emit('hide')
  expect(readInterruptedForms()).toEqual([])
  before.form.fill({ phone: '138' })
  before.form.state.begins = ['hypertension']
  before.visibility.emit('hide')
  const [interrupted] = readInterruptedForms()
  before.visibility.emit('show')
  expect(readInterruptedForms()).toEqual([interrupted])

  const { form, id: openId, guard } = await openPage(byThen, { isNew, query: { interrupted } })
  expect([form.record, openId.value, guard.hasUnsavedChanges()]).toEqual([record, id, true])
  expect(form.state.begins).toEqual(['hypertension'])
})

it('keeps what is being written also while it is looked at, until it is saved or given up', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { form, saveFormData, guard } = await openPage(LI)
  const keptAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return readInterruptedForms().map(({ changes }) => changes.record)
  }
  form.fill({ phone: '138' })
  expect(await keptAfter(20_000)).toEqual([{ phone: '138' }])
  form.state.locked = true
  form.fill({ phone: '137' })
  expect(await keptAfter(20_000)).toEqual([{ phone: '138' }])
  form.state.locked = false
  await saveFormData()
  expect(await keptAfter(0)).toEqual([])

  form.fill({ phone: '136' })
  expect(await keptAfter(20_000)).toEqual([{ phone: '136' }])
  guard.dropChanges()
  platform.events.emit('app:givenUp')
  expect(await keptAfter(0)).toEqual([])
})

it('takes what was measured before the resident had a name for theirs, also in the record that they had', async () => {
  const { form } = await openPage({}, { isNew: true, own: { ...LI, certNumId: 'A' } })
  form.fill({ certNumId: 'A' })
  form.state.named = {}
  await vi.waitFor(() => expect(form.record).toMatchObject(LI))
  expect(form.state.residentSince).toBeUndefined()
})

it('leaves what was being written where it was for whoever goes back before it is there again', async () => {
  const { form, visibility } = await openPage(LI)
  form.fill({ phone: '138' })
  visibility.emit('hide')
  const interrupted = readInterruptedForms()[0]!
  const duringOpening = async () => {
    platform.storage.set(interrupted.key, interrupted)
    await platform.navigation.back()
  }
  await openPage(LI, { query: { interrupted }, duringOpening })
  await new Promise((resolve) => setTimeout(resolve))
  expect(readInterruptedForms()).toContainEqual(interrupted)
})
