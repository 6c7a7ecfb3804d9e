/*
 * Checks when the overlay guard closes a mask, and when it must not. Each test wraps a new
 * feedback service and then compares the guard's decisions with the lists of masks, dialogs and
 * toasts that are really shown. Fake time drives the check that runs every five seconds, while a
 * mocked `performance.now()` imitates time in which no timer could run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { withLoadingMask } from '@/common/loading-mask'
import { platform } from '@/platform'
import { createFeedback, currentToast, dialogQueue, loadingMasks } from '@/platform/feedback'
import { installTestPlatform } from '@/platform/testing'
import { forceCloseOverlays, getOverlayGuardState, installOverlayGuard } from './overlays'

const SECOND = 1_000
const MINUTE = 60 * SECOND

let testPlatform: ReturnType<typeof installTestPlatform>

beforeEach(() => {
  vi.useFakeTimers()
  testPlatform = installTestPlatform()
  platform.feedback = createFeedback()
  // Has to follow the line above, because the guard wraps the methods of the service that is set
  // at this moment.
  installOverlayGuard()
})
afterEach(() => {
  testPlatform.visibility.emit('hide')
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('closes a loading mask that hasn’t been updated for 30 seconds, but leaves a question open', () => {
  platform.feedback.wait('加载中...')
  const renewedMask = platform.feedback.wait('下载 1/9')
  void platform.feedback.ask({ title: '确定吗' })
  vi.advanceTimersByTime(29 * SECOND)
  renewedMask.title('下载 2/9')
  expect(loadingMasks).toHaveLength(2)
  // The check at 30 seconds closes the first mask. The second was renewed at 29 seconds, so it
  // stays until the check at 60 seconds.
  vi.advanceTimersByTime(6 * SECOND)
  expect(loadingMasks).toEqual([{ title: '下载 2/9' }])
  vi.advanceTimersByTime(30 * SECOND)
  expect([loadingMasks.length, dialogQueue.length]).toEqual([0, 1])
  dialogQueue[0]?.kind === 'question' && dialogQueue[0].answer(true)
  // The work may still end later and close its loading mask.
  renewedMask.close()
})

it('keeps the loading mask during work, even if the thread was busy or the application hidden', async () => {
  let finishWork = (_: string) => {}
  const work = withLoadingMask('恢复中...', () => new Promise<string>((resolve) => (finishWork = resolve)))
  vi.advanceTimersByTime(9 * MINUTE)
  // Bound before the spy exists, so that the mock can read the fake clock without calling itself.
  const getRealTime = performance.now.bind(performance)
  // Moves the clock but fires no timer, as when the thread is blocked. The offset replaces the
  // previous one and isn't added to it.
  const skipTimeWithoutTimers = (ms: number) =>
    vi.spyOn(performance, 'now').mockImplementation(() => getRealTime() + ms)
  skipTimeWithoutTimers(MINUTE)
  // The next check finds itself a minute late and credits that minute to the mask, which would
  // otherwise exceed its 30 seconds.
  vi.advanceTimersByTime(5 * SECOND)
  expect(loadingMasks).toHaveLength(1)
  vi.advanceTimersByTime(6 * SECOND)
  testPlatform.visibility.emit('hide')
  skipTimeWithoutTimers(60 * MINUTE)
  testPlatform.visibility.emit('show')
  vi.advanceTimersByTime(MINUTE)
  expect(loadingMasks).toHaveLength(1)
  finishWork('done')
  expect([await work, loadingMasks.length]).toEqual(['done', 0])
})

it('closes masks and messages on request, and hides personal data in the result', () => {
  expect(forceCloseOverlays()).toEqual({ closed: false, title: '', heldMs: 0, toast: false })
  platform.feedback.wait('档案 330106195203011234')
  platform.feedback.toast({ text: '已保存', mask: true })
  vi.advanceTimersByTime(SECOND)
  // `heldMs` belongs to the loading mask. The toast is only reported as closed or not.
  expect(forceCloseOverlays()).toEqual({ closed: true, title: '档案 ***', heldMs: SECOND, toast: true })
  expect([loadingMasks.length, currentToast.value, getOverlayGuardState().active]).toEqual([
    0,
    undefined,
    false,
  ])
})
