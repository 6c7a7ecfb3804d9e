/*
 * Runs `useRecordPage` outside a component, with the platform replaced by a test one before each
 * test. `openPage` puts a page on the navigation stack and provides it to the composable, so
 * calling it twice gives a lower and a top page. The tests then change the reactive record, queue
 * dialog answers or emit events, and check the header, guards, exits and saves.
 */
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
  // The `hooks` array collects what the composable registers for the page, so that a test can run
  // `unload` by hand.
  const page: StackedPage = { ...platform.navigation.pages().at(-1)!, component: {}, hooks: [] }
  const record = reactive({ weight: '70', certNumId: 'A' })
  const resident = () => ({ certNumId: record.certNumId })
  const recordPage = createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() => useRecordPage({ record: () => record, resident, save }))
  // Makes weight 70 the unchanged state and marks the record as loaded. Before this call, the
  // header would get no resident.
  recordPage.captureSnapshot()
  return { ...recordPage, record, page }
}

it('shows the record’s resident in the header, also after a change', async () => {
  const { record } = await openPage()
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('A'))
  record.certNumId = 'B'
  await vi.waitFor(() => expect(getOpenRecord()?.certNum).toBe('B'))
})

it('guards unsaved changes while the page is open, also below another page', async () => {
  const lowerPage = await openPage()
  lowerPage.record.weight = '71'
  const topPage = await openPage()
  const getUnsavedStates = () =>
    [lowerPage, topPage].map(({ page }) => findPageGuard(page)?.hasUnsavedChanges())
  expect(getUnsavedStates()).toEqual([true, false])
  // Unloading removes the guard of the top page, so its state turns from false to undefined. The
  // lower page stays guarded.
  for (const hooks of topPage.page.hooks) hooks.unload?.()
  expect(getUnsavedStates()).toEqual([true, undefined])
})

// Weight 70 equals the snapshot and 71 is a change. Discarding has to work even though saving
// would fail.
it.each([
  ['leaves at once if nothing has changed', '70', [], true, 1],
  ['leaves after saving the changes', '71', ['primary'], true, 1],
  ['leaves after discarding the changes', '71', ['secondary'], false, 1],
  ['stays if the changes can’t be saved', '71', ['primary'], false, 0],
  ['stays if the doctor cancels', '71', ['cancel'], true, 0],
])('%s', async (_, weight, answers, canSave, exitCount) => {
  const page = await openPage(async () => canSave)
  page.record.weight = weight
  feedback.answers = answers
  const exit = vi.fn()
  await page.leave(exit)
  expect([exit.mock.calls.length, feedback.answers]).toEqual([exitCount, []])
})

it('waits for a running save when the doctor switches records, and doesn’t save unchanged pages', async () => {
  const onReply = vi.fn()
  platform.events.on('app:savedCurrentForm', onReply)
  // This page is unchanged and not on top, so it has to return before it saves or replies.
  // Otherwise, a second reply would arrive.
  const lowerPage = await openPage(() => Promise.reject(new Error('nothing to save')))
  let finishSave = (_saved: boolean) => {}
  const save = vi.fn(() => new Promise<boolean>((resolve) => (finishSave = resolve)))
  const { page, saveFormData } = await openPage(save)
  const firstSave = saveFormData()
  platform.events.emit('app:saveCurrentForm')
  // `finishSave` does nothing until `save` has been called and has replaced it. Calling it earlier
  // would leave the first save pending forever.
  await vi.waitFor(() => expect(save).toHaveBeenCalled())
  finishSave(true)
  await firstSave
  await vi.waitFor(() => expect(onReply.mock.calls).toEqual([[{ page: page.key, saved: true }]]))
  expect([save.mock.calls.length, lowerPage.saving.value]).toEqual([1, false])
})
