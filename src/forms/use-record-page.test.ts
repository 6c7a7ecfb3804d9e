import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { stackedPageKey } from '@/navigation/page'
import { navigationState } from '@/navigation/shared-state'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { useRecordPage } from './use-record-page'

let feedback: ReturnType<typeof installTestPlatform>['feedback']

beforeEach(() => {
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
})

function openPage(key: number, save = async () => true) {
  const page: StackedPage = { key, route: '', query: {}, component: {}, hooks: [] }
  const record = { weight: '70' }
  const recordPage = createApp({})
    .provide(stackedPageKey, page)
    .runWithContext(() => useRecordPage({ record: () => record, save }))
  const run = (hook: 'show' | 'unload') => page.hooks.forEach((hooks) => void hooks[hook]?.())
  recordPage.captureSnapshot()
  run('show')
  return { ...recordPage, record, run }
}

it('guards the changes of a record again after another one above it was closed', () => {
  const below = openPage(1)
  below.record.weight = '71'
  const above = openPage(2)
  expect(navigationState.switchMenuGuardPage?.hasUnsavedChanges()).toBe(false)
  above.run('unload')
  below.run('show')
  expect(navigationState.switchMenuGuardPage?.hasUnsavedChanges()).toBe(true)
  expect(navigationState.unsavedChangesExitGuardPage?.key).toBe(1)
})

it.each([
  ['nothing has changed', '70', [], true, 1],
  ['the changes are saved', '71', ['primary'], true, 1],
  ['the changes are dropped', '71', ['secondary'], false, 1],
  ['saving fails', '71', ['primary'], false, 0],
  ['the doctor thinks better of it', '71', ['cancel'], true, 0],
])('leaves for another page when %s', async (_when, weight, answers, saves, exits) => {
  const page = openPage(1, async () => saves)
  page.record.weight = weight
  feedback.answers = answers
  const exit = vi.fn()
  page.leave(exit)
  await vi.waitFor(() => expect(feedback.answers).toEqual([]))
  await new Promise((resolve) => setTimeout(resolve))
  expect(exit).toHaveBeenCalledTimes(exits)
})
