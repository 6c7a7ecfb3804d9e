import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { withLoadingMask } from '@/common/waiting'
import { platform } from '@/platform'
import { createFeedback, currentToast, dialogs, loadingMasks } from '@/platform/browser/feedback'
import { installTestPlatform } from '@/platform/testing'
import { forceCloseOverlays, getOverlayGuardState, installOverlayGuard } from './overlays'

const SECOND = 1_000
const MINUTE = 60 * SECOND

let device: ReturnType<typeof installTestPlatform>

beforeEach(() => {
  vi.useFakeTimers()
  device = installTestPlatform()
  platform.feedback = createFeedback()
  installOverlayGuard()
})
afterEach(() => {
  device.visibility.emit('hide')
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('takes away what nobody closes, and nothing that shows a sign of life', () => {
  platform.feedback.wait('加载中...')
  const lively = platform.feedback.wait('下载 1/9')
  void platform.feedback.ask({ title: '确定吗' })
  vi.advanceTimersByTime(29 * SECOND)
  lively.title('下载 2/9')
  expect(loadingMasks).toHaveLength(2)
  vi.advanceTimersByTime(6 * SECOND)
  expect(loadingMasks).toEqual([{ title: '下载 2/9' }])
  vi.advanceTimersByTime(30 * SECOND)
  expect([loadingMasks.length, dialogs.length]).toEqual([0, 1])
  dialogs[0]?.kind === 'question' && dialogs[0].answer(true)
  // Its owner may still come back.
  lively.close()
})

it('never uncovers the page in the middle of work, whether the thread was busy or the application hidden', async () => {
  let finish = (_: string) => {}
  const work = withLoadingMask('恢复中...', () => new Promise<string>((resolve) => (finish = resolve)))
  vi.advanceTimersByTime(9 * MINUTE)
  const now = performance.now.bind(performance)
  const passWithoutTimers = (ms: number) => vi.spyOn(performance, 'now').mockImplementation(() => now() + ms)
  passWithoutTimers(MINUTE)
  vi.advanceTimersByTime(5 * SECOND)
  expect(loadingMasks).toHaveLength(1)
  vi.advanceTimersByTime(6 * SECOND)
  device.visibility.emit('hide')
  passWithoutTimers(60 * MINUTE)
  device.visibility.emit('show')
  vi.advanceTimersByTime(MINUTE)
  expect(loadingMasks).toHaveLength(1)
  finish('done')
  expect([await work, loadingMasks.length]).toEqual(['done', 0])
})

it('closes at once for whoever asks, and names nobody', () => {
  expect(forceCloseOverlays()).toEqual({ closed: false, title: '', heldMs: 0, toast: false })
  platform.feedback.wait('档案 330106195203011234')
  platform.feedback.toast({ text: '已保存', mask: true })
  vi.advanceTimersByTime(SECOND)
  expect(forceCloseOverlays()).toEqual({ closed: true, title: '档案 ***', heldMs: SECOND, toast: true })
  expect([loadingMasks.length, currentToast.value, getOverlayGuardState().active]).toEqual([
    0,
    undefined,
    false,
  ])
})
