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

it('says whose record it is, again when that changes', async () => {
  const { record } = await openPage()
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('A'))
  record.certNumId = 'B'
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('B'))
})

it('guards its changes as long as it is open, whatever is opened above it', async () => {
  const below = await openPage()
  below.record.weight = '71'
  const above = await openPage()
  const changed = () => [below, above].map(({ page }) => findPageGuard(page)?.hasUnsavedChanges())
  expect(changed()).toEqual([true, false])
  for (const hooks of above.page.hooks) hooks.unload?.()
  expect(changed()).toEqual([true, undefined])
})

it.each([
  ['nothing has changed', '70', [], true, 1],
  ['the changes are saved', '71', ['primary'], true, 1],
  ['the changes are dropped', '71', ['secondary'], false, 1],
  ['saving fails', '71', ['primary'], false, 0],
  ['the doctor thinks better of it', '71', ['cancel'], true, 0],
])('leaves for another page when %s', async (_when, weight, answers, saves, exits) => {
  const page = await openPage(async () => saves)
  page.record.weight = weight
  feedback.answers = answers
  const exit = vi.fn()
  await page.leave(exit)
  expect([exit.mock.calls.length, feedback.answers]).toEqual([exits, []])
})

it('answers a switch once it is saved: with the save that is under way, and only for what has changed', async () => {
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
