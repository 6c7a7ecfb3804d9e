/*
 * Tests the update check against a test platform that runs version 105 and answers each version
 * request with a reply chosen by the test. The feedback object from that platform records toasts,
 * waits and questions, and hands out the answers queued beforehand. fetchNewVersion is mocked, so
 * an accepted update ends in two observable mocks: the activation function and the restart.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { guardUnsavedChanges } from '@/navigation/unsaved-changes'
import { type HttpReply, platform } from '@/platform'
import { fetchNewVersion } from '@/platform/browser/new-version'
import { installTestPlatform } from '@/platform/testing'
import { checkVerAndUpdata } from './update'

vi.mock('@/platform/browser/new-version')

let activateNewVersion: () => Promise<void>
/** Later in each test, because the same message isn't repeated within two seconds. */
let now = Date.now()

beforeEach(() => {
  // The module-level clock moves on ten seconds per test, well past the two-second limit on
  // repeated messages.
  now += 10_000
  vi.useFakeTimers({ now })
  setActivePinia(createPinia())
  activateNewVersion = vi.fn(async () => {})
  vi.mocked(fetchNewVersion).mockResolvedValue(activateNewVersion)
  // Vitest runs a function returned from beforeEach as the cleanup after each test.
  return () => vi.useRealTimers()
})

function installPlatform(respond: () => HttpReply) {
  const testPlatform = installTestPlatform(respond)
  platform.runtime.versionCode = 105
  platform.runtime.restart = vi.fn()
  return testPlatform.feedback
}

const respondWith =
  (version: unknown, status = 200) =>
  () => ({ status, data: { version } })
const failRequest = () => {
  throw new Error('request:fail')
}

it.each<[string, () => HttpReply, string]>([
  ['that there is no newer version', respondWith(105), '已经是最新版本'],
  ['an unusable reply', respondWith('soon'), '检测版本失败'],
  ['an error of the host', respondWith(106, 500), '检测版本失败'],
  ['a missing network', failRequest, '检测版本失败'],
])('reports %s only if the doctor has asked for the check', async (_case, respond, toast) => {
  // Both calls share one feedback object, so the single toast and wait after the second call also
  // prove that the first stayed silent.
  const feedback = installPlatform(respond)
  await checkVerAndUpdata()
  expect([feedback.toasts, feedback.waits]).toEqual([[], []])
  await checkVerAndUpdata(true, true)
  expect([feedback.toasts, feedback.waits]).toEqual([[toast], ['正在检测版本更新']])
  expect(feedback.questions).toEqual([])
})

it('offers a newer version, and restarts with it when the doctor agrees', async () => {
  // The version arrives as text here, and parseInt turns it into 106, which is above 105. With no
  // answer queued, the first question doesn't start a download.
  const feedback = installPlatform(respondWith('106'))
  await checkVerAndUpdata(true, true)
  expect(fetchNewVersion).not.toHaveBeenCalled()
  feedback.answers.push(true)
  await checkVerAndUpdata()
  const question = { title: '检测到有新版本', content: '当前版本：105\n最新版本：106', confirm: '更新' }
  expect(feedback.questions).toEqual([
    { ...question, cancel: '取消' },
    { ...question, cancel: false },
  ])
  await vi.waitFor(() => expect(platform.runtime.restart).toHaveBeenCalled())
  expect(activateNewVersion).toHaveBeenCalled()
})

it('asks about unsaved changes before the restart', async () => {
  const feedback = installPlatform(respondWith(106))
  await platform.navigation.open('/record')
  const [page] = platform.navigation.pages()
  guardUnsavedChanges(page!, { hasUnsavedChanges: () => true, save: async () => true, dropChanges: () => {} })
  // Answers are used in order: true accepts the update, then 'cancel' answers the question about
  // unsaved changes and stops the activation. In the second round 'secondary' lets the restart go
  // ahead.
  feedback.answers.push(true, 'cancel')
  await checkVerAndUpdata()
  expect(activateNewVersion).not.toHaveBeenCalled()
  feedback.answers.push(true, 'secondary')
  await checkVerAndUpdata()
  expect(platform.runtime.restart).toHaveBeenCalled()
})
