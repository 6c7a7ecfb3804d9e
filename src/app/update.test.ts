import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { guardUnsavedChanges } from '@/navigation/unsaved-changes'
import { type HttpReply, platform } from '@/platform'
import { fetchNewVersion } from '@/platform/browser/new-version'
import { installTestPlatform } from '@/platform/testing'
import { checkVerAndUpdata } from './update'

vi.mock('@/platform/browser/new-version')

let putInUse: () => Promise<void>
/** A message that came a moment ago isn't repeated, so the tests lie apart. */
let now = Date.now()

beforeEach(() => {
  now += 10_000
  vi.useFakeTimers({ now })
  setActivePinia(createPinia())
  putInUse = vi.fn(async () => {})
  vi.mocked(fetchNewVersion).mockResolvedValue(putInUse)
  return () => vi.useRealTimers()
})

function startDevice(reply: () => HttpReply) {
  const device = installTestPlatform(reply)
  platform.runtime.versionCode = 105
  platform.runtime.restart = vi.fn()
  return device.feedback
}

const reply =
  (version: unknown, status = 200) =>
  () => ({ status, data: { version } })
const noNetwork = () => {
  throw new Error('request:fail')
}

it.each<[string, () => HttpReply, string]>([
  ['the same version', reply(105), '已经是最新版本'],
  ['no usable version', reply('soon'), '检测版本失败'],
  ['an error', reply(106, 500), '检测版本失败'],
  ['nothing', noNetwork, '检测版本失败'],
])('answers who asked when the host sends %s, and is silent at the start', async (_case, answer, toast) => {
  const feedback = startDevice(answer)
  await checkVerAndUpdata()
  expect([feedback.toasts, feedback.waits]).toEqual([[], []])
  await checkVerAndUpdata(true, true)
  expect([feedback.toasts, feedback.waits]).toEqual([[toast], ['正在检测版本更新']])
  expect(feedback.questions).toEqual([])
})

it('offers a newer version, and loads it when the doctor agrees', async () => {
  const feedback = startDevice(reply('106'))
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
  expect(putInUse).toHaveBeenCalled()
})

it('asks about unsaved changes before the application loads anew', async () => {
  const feedback = startDevice(reply(106))
  await platform.navigation.open('/record')
  const [page] = platform.navigation.pages()
  guardUnsavedChanges(page!, { hasUnsavedChanges: () => true, save: async () => true, dropChanges: () => {} })
  feedback.answers.push(true, 'cancel')
  await checkVerAndUpdata()
  expect(putInUse).not.toHaveBeenCalled()
  feedback.answers.push(true, 'secondary')
  await checkVerAndUpdata()
  expect(platform.runtime.restart).toHaveBeenCalled()
})
