import { beforeEach, expect, it, vi } from 'vitest'
import { createApp, reactive } from 'vue'
import { getOpenRecord } from '@/navigation/open-record'
import { stackedPageKey } from '@/navigation/page'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { useRecordPage } from './use-record-page'

let feedback: ReturnType<typeof installTestPlatform>['feedback']

beforeEach(() => {
  feedback = installTestPlatform().feedback
})

async function openPage(save = async () => true) {
  await platform.navigation.open('/pages/record')
  const page: StackedPage = { ...platform.navigation.pages().at(-1)!, component: {}, hooks: [] }
  const record = reactive({ weight: '70', certNumId: 'A' })
  const resident = () => ({ certNumId: record.certNumId })
  const recordPage = createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() => useRecordPage({ record: () => record, resident, save }))
  recordPage.captureSnapshot()
  return { ...recordPage, record, page }
}

it('shows the resident of the open record, also after a change', async () => {
  const { record } = await openPage()
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('A'))
  record.certNumId = 'B'
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('B'))
})

it('guards unsaved changes while the page is open, also below another page', async () => {
  const below = await openPage()
  below.record.weight = '71'
  const above = await openPage()
  const changed = () => [below, above].map(({ page }) => findPageGuard(page)?.hasUnsavedChanges())
  expect(changed()).toEqual([true, false])
  for (const hooks of above.page.hooks) hooks.unload?.()
  expect(changed()).toEqual([true, undefined])
})

it.each([
  ['leaves at once if nothing has changed', '70', [], true, 1],
  ['leaves after saving the changes', '71', ['primary'], true, 1],
  ['leaves after discarding the changes', '71', ['secondary'], false, 1],
  ['stays if the changes can’t be saved', '71', ['primary'], false, 0],
  ['stays if the doctor cancels', '71', ['cancel'], true, 0],
])('%s', async (_, weight, answers, saves, exits) => {
  const page = await openPage(async () => saves)
  page.record.weight = weight
  feedback.answers = answers
  const exit = vi.fn()
  await page.leave(exit)
  expect([exit.mock.calls.length, feedback.answers]).toEqual([exits, []])
})

it('waits for a running save when the doctor switches records, and ignores unchanged pages below', async () => {
  const answered = vi.fn()
  platform.events.on('app:savedCurrentForm', answered)
  const below = await openPage(() => Promise.reject(new Error('nothing to save')))
  let finish = (_saved: boolean) => {}
  const save = vi.fn(() => new Promise<boolean>((resolve) => (finish = resolve)))
  const { page, saveFormData } = await openPage(save)
  const tapped = saveFormData()
  platform.events.emit('app:saveCurrentForm')
  await vi.waitFor(() => expect(save).toHaveBeenCalled())
  finish(true)
  await tapped
  await vi.waitFor(() => expect(answered.mock.calls).toEqual([[{ page: page.key, saved: true }]]))
  expect([save.mock.calls.length, below.saving.value]).toEqual([1, false])
})
