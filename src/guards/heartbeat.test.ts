/*
 * Runs the heartbeat on fake timers and tells apart two kinds of silence: a hidden application,
 * which must not count as a gap, and a blocked thread, which must. The counters belong to the
 * module, so the expected numbers build on each other.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import {
  getUiResponseHeartbeatState,
  getUiResponseHeartbeatText,
  installUiResponseHeartbeat,
} from './heartbeat'

afterEach(() => vi.useRealTimers())

it('records a gap if the thread was busy, but not if the application was hidden', async () => {
  vi.useFakeTimers()
  const { visibility } = installTestPlatform()
  expect(getUiResponseHeartbeatText()).toBe('(暂无心跳记录：可能尚未安装，或距安装不足一个周期)')
  installUiResponseHeartbeat()
  await platform.navigation.open('/list?certNumId=1')
  vi.advanceTimersByTime(20_000)
  visibility.emit('hide')
  vi.advanceTimersByTime(600_000)
  visibility.emit('show')
  vi.advanceTimersByTime(20_000)
  // One beat before hiding and one after showing; the ten hidden minutes add neither beats nor a
  // gap.
  expect(getUiResponseHeartbeatState()).toMatchObject({ beats: 2, gaps: 0 })
  // Simulates a busy thread: time passes, but no timer runs.
  const getRealTime = performance.now.bind(performance)
  vi.spyOn(performance, 'now').mockImplementation(() => getRealTime() + 30_000)
  vi.advanceTimersByTime(20_000)
  // The beat comes 30 seconds late, which just reaches the threshold. It counts as a gap and still
  // as a beat.
  expect(getUiResponseHeartbeatState()).toMatchObject({ beats: 3, gaps: 1, worstGapMs: 30_000 })
  expect(getUiResponseHeartbeatText(2)).toMatch(/停顿 30000ms \/list heap=\?MB\n.* 心跳 \/list depth=1/)
})
