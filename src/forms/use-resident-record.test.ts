/*
 * Runs a resident's record page without rendering it and checks what happens to the doctor's
 * values when it is opened, shown again, saved, interrupted or left. `openPage` builds the page
 * around one stored row, which opening reads and saving updates, so a test can replace the row to
 * act as a change made elsewhere. Tests then edit the form, call the page's show hooks or emit
 * visibility events, and compare the form, the row, the leaving guard and the stored interrupted
 * forms. Each call of `openPage` installs a new test platform, so whatever a test needs from a
 * former page must be read before the next call.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { stackedPageKey } from '@/navigation/page'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { mergeEdit } from '@/records/store-record'
import { RecordDeletedError } from '@/records/user-facing-errors'
import { required } from './checks'
import { readInterruptedForms } from './interrupted-forms'
import { residentIdentityFields } from './resident-identity-fields'
import type { Form, FormDefinition, FormRecord } from './types'
import { useForm } from './use-form'
import { useResidentRecord } from './use-resident-record'

/**
 * The text of `other` applies only while `disease` is 其他, which the tests about hidden texts rely
 * on. The two tabs let a failed check on `disease` switch away from the first one.
 */
const definition: FormDefinition = {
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

const RESIDENT_RECORD = { name: '李秀英', phone: '139', disease: '无' }

/**
 * Without options, the page opens a stored record with an ID. `duringOpening` runs before the
 * record is returned, and `duringSave` runs after the values to save were collected.
 */
interface PageOptions {
  isNew?: boolean
  query?: PageQuery
  /** The record that the entered resident already has. */
  existingRecord?: FormRecord
  duringOpening?: (form: Form) => Promise<void>
  duringSave?: (record: FormRecord) => void
}

/**
 * Resolves when loading has ended, even if opening failed. Passing undefined as `stored` makes
 * opening fail like that of a deleted record.
 */
async function openPage(
  stored: FormRecord | undefined,
  {
    isNew = false,
    query,
    existingRecord,
    duringOpening = async () => {},
    duringSave = () => {},
  }: PageOptions = {},
) {
  const { visibility } = installTestPlatform()
  // The list lies below the record page, so a test can tell from the remaining routes whether the
  // record page was closed.
  await platform.navigation.open('/pages/list')
  await platform.navigation.open('/pages/record', query)
  const page: StackedPage = { ...platform.navigation.pages().at(-1)!, component: {}, hooks: [] }
  const form = useForm({ definition, record: {}, settings: () => ({}) })
  const row = { record: stored ?? {} }
  const openStored = async () => {
    await duringOpening(form)
    if (!stored) throw new RecordDeletedError('可能已被删除')
    // Hands out a copy, so that edits in the form can't reach the row before a save. A new record
    // gets no ID, which also decides whether hidden texts are kept.
    return { record: { ...row.record }, ...(!isNew && { id: 7 }) }
  }
  const save = vi.fn(async (edit) => {
    duringSave(form.record)
    // Merges the edit into the row as it is now, not as it was opened, so changes made elsewhere
    // in the meantime are kept.
    row.record = mergeEdit(edit, row.record)
    return { id: 7, record: row.record, read: row.record }
  })
  const openRecord = () =>
    useResidentRecord({
      form,
      name: '档案',
      tabs: ['基本', '健康'],
      open: openStored,
      ...(existingRecord && {
        residentChange: { hasRecord: () => true },
        // The ID differs from the 7 of the stored row, because this is another record.
        openFor: () => ({ id: 8, record: existingRecord }),
      }),
      rules: () => ({ disease: required('疾病不能为空') }),
      save,
    })
  const app = createApp({}).provide(stackedPageKey, page)
  // The app context lets the composables inject the page, and the effect scope owns their
  // watchers, as no component is mounted.
  const residentRecord = app.runWithContext(() => effectScope().run(openRecord)!)
  await vi.waitFor(() => expect(residentRecord.loading.value).toBe(false))
  const showPageAgain = () => page.hooks.map((hooks) => hooks.show?.())
  return { ...residentRecord, form, row, save, showPageAgain, visibility, guard: findPageGuard(page)! }
}

it('reads the stored record again when the doctor returns to the page, and keeps unsaved changes', async () => {
  const { form, row, showPageAgain, guard, saveFormData } = await openPage({
    name: '李秀英',
    phone: '139',
    disease: '无',
  })
  // The doctor hasn't touched the name, so the new stored one is taken over and doesn't count as
  // an unsaved change.
  row.record = { ...row.record, name: '李秀兰' }
  showPageAgain()
  await vi.waitFor(() => expect(form.record.name).toBe('李秀兰'))
  expect(guard.hasUnsavedChanges()).toBe(false)
  form.fill({ phone: '138' })
  // The phone now differs on both sides: the doctor's 138 wins over the stored 137, while the
  // untouched `disease` takes the stored value.
  row.record = { ...row.record, disease: '高血压', phone: '137' }
  showPageAgain()
  await vi.waitFor(() => expect(form.record).toEqual({ name: '李秀兰', phone: '138', disease: '高血压' }))
  expect(guard.hasUnsavedChanges()).toBe(true)
  await saveFormData()
  expect(row.record).toEqual(form.record)
})

it('locks the form until the record is loaded', async () => {
  const lockedStates: unknown[] = []
  // Reads the lock while the record is still being opened. The second state is read after loading.
  const duringOpening = async ({ state }: Form) => void lockedStates.push(state.locked)
  const { form } = await openPage({ name: '李秀英' }, { duringOpening })
  expect([...lockedStates, form.state.locked]).toEqual([true, false])
})

it('closes the page if the record was deleted before it could be opened', async () => {
  const getRoutes = () => platform.navigation.pages().map(({ route }) => route)
  await openPage(undefined)
  await vi.waitFor(() => expect(getRoutes()).toEqual(['pages/list']))
  // The page stays open below one that the doctor has opened meanwhile.
  await openPage(undefined, { duringOpening: () => platform.navigation.open('/pages/other') })
  // Waits one turn of the event loop, so that a wrong closing of the page would have happened
  // before the routes are compared.
  await new Promise((resolve) => setTimeout(resolve))
  expect(getRoutes()).toEqual(['pages/list', 'pages/record', 'pages/other'])
})

it('shows the tab with the first validation error', async () => {
  const { tab, form, save, saveFormData } = await openPage({ name: '李秀英', disease: '' })
  // The tab starts at 基本 and moves to the card of the failed field. The save function isn't called
  // at all.
  expect([await saveFormData(), tab.value, save.mock.calls.length]).toEqual([false, '健康', 0])
  expect(form.errors).toEqual({ disease: '疾病不能为空' })
})

it('ignores the second tap on save, but validates the record of a resident who is selected afterwards', async () => {
  // Only `performance` is faked, because the double tap is measured with it. Real timers keep
  // `vi.waitFor` working.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const { form, saveAndOpenNext, showRecord } = await openPage({ name: '李秀英', disease: '无' })
  const save = () => saveAndOpenNext(() => ({ record: { name: '', disease: '' } }))
  expect(await save()).toBe(true)
  // After 2,000 ms the double tap limit of 1,000 ms has passed, so the second tap is refused only
  // because the blank record that the first one opened is still unchanged. It isn't validated,
  // hence no errors.
  vi.advanceTimersByTime(2_000)
  expect([await save(), form.errors]).toEqual([false, {}])
  // Showing a resident replaces the baseline of the blank record, so the next tap is no longer
  // ignored and reaches the validation.
  await showRecord({ record: { name: '王梅', disease: '' } })
  expect([await save(), form.errors]).toEqual([false, { disease: '疾病不能为空' }])
})

it('doesn’t save a typed resident’s existing record, which the first tap on save has opened, with the second one', async () => {
  const existingRecord = { ...RESIDENT_RECORD, certNumId: 'B' }
  const { form, save, saveAndOpenNext } = await openPage({ certNumId: 'A' }, { isNew: true, existingRecord })
  // Filling the form doesn't set `named`, so the resident is first checked by the tap on save.
  // That tap opens the existing record and returns false. The second tap follows within the limit
  // and finds no changes.
  form.fill({ certNumId: 'B' })
  for (const _tap of [1, 2]) await saveAndOpenNext(() => ({ record: {} }))
  expect([form.record, save.mock.calls]).toEqual([existingRecord, []])
})

it('counts values that are typed during an interim save as unsaved', async () => {
  const duringSave = (record: FormRecord) => {
    // Writes to the form after the values to save were collected. The row therefore gets the
    // former name, while the form keeps the new one as an unsaved change.
    record.name = '李秀兰'
  }
  const { form, row, saveInterim, guard } = await openPage({ name: '李秀英', disease: '无' }, { duringSave })
  form.fill({ disease: '高血压' })
  expect(await saveInterim({ successMessage: '' })).toBe(true)
  expect(row.record).toEqual({ name: '李秀英', disease: '高血压' })
  expect([form.record.name, guard.hasUnsavedChanges()]).toEqual(['李秀兰', true])
})

it('clears a hidden field’s text only when the form is saved', async () => {
  const storedRecord = { name: '李秀英', disease: '其他', other: '哮喘' }
  const { form, row, visibility, guard, saveFormData } = await openPage(storedRecord)
  form.fill({ other: '支气管哮喘' })
  form.fill({ disease: '无' })
  visibility.emit('hide')
  // The interrupted form keeps the hidden text, so the doctor can still return to the former
  // answer after a restart.
  expect(readInterruptedForms()[0]?.changes.record).toEqual({ disease: '无', other: '支气管哮喘' })
  expect(form.record.other).toBe('支气管哮喘')
  await saveFormData()
  expect([row.record, form.record]).toEqual(Array(2).fill({ ...storedRecord, disease: '无', other: '' }))

  form.fill({ disease: '其他', other: '痛风' })
  expect(guard.hasUnsavedChanges()).toBe(true)
  // Hiding the field again leaves its new text out of the comparison, so the form equals the saved
  // record.
  form.fill({ disease: '无' })
  expect(guard.hasUnsavedChanges()).toBe(false)
})

// In a stored record, a hidden text stays if nothing was changed there. A new record has no stored
// values to preserve, so the text is left out. Neither counts as an unsaved change on opening.
it.each([
  ['keeps the hidden text of a stored record', false, '哮喘'],
  ['omits a hidden text that was copied into a new record', true, ''],
])('%s', async (_, isNew, other) => {
  const { form, row, guard, saveFormData } = await openPage({ disease: '无', other: '哮喘' }, { isNew })
  expect(guard.hasUnsavedChanges()).toBe(false)
  form.fill({ name: '李秀英' })
  await saveFormData()
  expect(row.record).toEqual({ name: '李秀英', disease: '无', other })
})

it('clears the name when another ID number is typed', async () => {
  const { form } = await openPage({ residentName: '李秀英', certNumId: 'A' }, { isNew: true })
  // Uses `form.set` with the ID number field, as typing does, because the former name must not
  // stay beside another number.
  form.set(residentIdentityFields[1]!, 'certNumId', 'B', 'input')
  expect(form.record).toEqual({ residentName: '', certNumId: 'B' })
})

it('warns about an invalid ID number, but keeps it', async () => {
  const { form } = await openPage({ residentName: '李秀英' }, { isNew: true })
  // Installs another platform after opening, to get hold of the toasts, which `openPage` doesn't
  // return.
  const { feedback } = installTestPlatform()
  residentIdentityFields[1]!.settle?.(form, '110105491231002 ')
  expect(form.record.certNumId).toBe('110105491231002')
  expect(feedback.toasts).toEqual(['无效身份证号码，请检查下'])
})

// `stored` is what the second page finds, and `expected` is that record with the unsaved phone 138
// on top. In the second row, the name changed elsewhere survives. In the last row, opening fails,
// so the form is restored from the interrupted one alone and has no ID.
it.each<[what: string, isNew: boolean, stored: FormRecord | undefined, expected: FormRecord, id?: number]>([
  ['a new record', true, { name: '' }, { ...RESIDENT_RECORD, phone: '138' }],
  [
    'a record that was changed meanwhile',
    false,
    { ...RESIDENT_RECORD, name: '李秀兰' },
    { ...RESIDENT_RECORD, name: '李秀兰', phone: '138' },
    7,
  ],
  ['a deleted record as a new one', false, undefined, { ...RESIDENT_RECORD, phone: '138' }],
])('restores %s after the device has closed the application', async (_, isNew, stored, expected, id) => {
  const closedPage = await openPage(RESIDENT_RECORD, { isNew })
  closedPage.visibility.emit('hide')
  // Hiding a page without changes stores nothing.
  expect(readInterruptedForms()).toEqual([])
  closedPage.form.fill({ phone: '138' })
  closedPage.form.state.begins = ['hypertension']
  closedPage.visibility.emit('hide')
  const [interrupted] = readInterruptedForms()
  // Returning to the page neither removes nor alters the stored form, since the application can
  // still be closed later.
  closedPage.visibility.emit('show')
  expect(readInterruptedForms()).toEqual([interrupted])

  const { form, id: openId, guard } = await openPage(stored, { isNew, query: { interrupted } })
  expect([form.record, openId.value, guard.hasUnsavedChanges()]).toEqual([expected, id, true])
  expect(form.state.begins).toEqual(['hypertension'])
})

it('stores unsaved changes regularly until they are saved or discarded', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { form, saveFormData, guard } = await openPage(RESIDENT_RECORD)
  const readChangesAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return readInterruptedForms().map(({ changes }) => changes.record)
  }
  form.fill({ phone: '138' })
  // The autosave interval is 20 seconds, so one step of that length triggers one store.
  expect(await readChangesAfter(20_000)).toEqual([{ phone: '138' }])
  // A locked form isn't stored, so the earlier entry with 138 stays although the form already
  // shows 137.
  form.state.locked = true
  form.fill({ phone: '137' })
  expect(await readChangesAfter(20_000)).toEqual([{ phone: '138' }])
  form.state.locked = false
  await saveFormData()
  expect(await readChangesAfter(0)).toEqual([])

  form.fill({ phone: '136' })
  expect(await readChangesAfter(20_000)).toEqual([{ phone: '136' }])
  guard.dropChanges()
  platform.events.emit('app:givenUp')
  expect(await readChangesAfter(0)).toEqual([])
})

it('still accepts earlier readings after opening the entered resident’s existing record', async () => {
  const { form } = await openPage({}, { isNew: true, existingRecord: { ...RESIDENT_RECORD, certNumId: 'A' } })
  form.fill({ certNumId: 'A' })
  // A new object counts as a change for the watcher on `named`, which then checks the resident and
  // opens the existing record without a save.
  form.state.named = {}
  await vi.waitFor(() => expect(form.record).toMatchObject(RESIDENT_RECORD))
  expect(form.state.residentSince).toBeUndefined()
})

it('keeps the interrupted form if the doctor leaves before it is restored', async () => {
  const { form, visibility } = await openPage(RESIDENT_RECORD)
  form.fill({ phone: '138' })
  visibility.emit('hide')
  const interrupted = readInterruptedForms()[0]!
  const duringOpening = async () => {
    // `openPage` has installed a new platform by now, so the interrupted form is put back before
    // the doctor leaves. Restoring would delete it after taking it over, which must not happen on
    // a page that is already closed.
    platform.storage.set(interrupted.key, interrupted)
    await platform.navigation.back()
  }
  await openPage(RESIDENT_RECORD, { query: { interrupted }, duringOpening })
  // Gives a late restoration the chance to run, so that the check would notice a deleted entry.
  await new Promise((resolve) => setTimeout(resolve))
  expect(readInterruptedForms()).toContainEqual(interrupted)
})
