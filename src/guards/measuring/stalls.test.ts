/*
 * Checks how stalls are merged into reports, and how storage accesses are timed and reported. The
 * fake clock stands still unless a test advances it, so each duration is exact. Messages to
 * console.error are collected in a list instead of being printed. The measuring modules keep their
 * state between the tests, so the test that expects no stalls at the start has to run before any
 * other that records one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { logGovernor } from '@/logging/governor'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getStallStats, getStallText, recordStall } from './stalls'
import { getStorageLoad, startMeasuringStorage } from './storage-load'

const reportedErrors: string[] = []

beforeEach(() => {
  vi.useFakeTimers()
  installTestPlatform()
  reportedErrors.length = 0
  vi.spyOn(console, 'error').mockImplementation((text) => void reportedErrors.push(text))
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('records every stall, but reports those within 15 seconds together', () => {
  expect(getStallText()).toBe('(未记录到主线程停顿)')
  // 499 ms is below the threshold. 500 ms is reported at once, and 700 and 900 ms are only
  // counted, so the report of 600 ms mentions two merged stalls. The total is 500 + 700 + 900 +
  // 600 = 2,700 ms.
  for (const lateMs of [499, 500, 700, 900]) recordStall(lateMs)
  vi.advanceTimersByTime(15_000)
  recordStall(600)
  expect(getStallStats()).toEqual({ stalls: 4, worstMs: 900, totalStallMs: 2_700, recorded: 4 })
  expect(reportedErrors).toEqual([
    expect.stringContaining('主线程停顿 500ms'),
    expect.stringMatching(/主线程停顿 600ms.*（另有 2 次同类停顿被合并）/),
  ])
  expect(getStallText(1)).toMatch(/^主线程停顿记录：4 次.*\n\d\d:\d\d:\d\d drift=600ms \{.*\}$/)
  expect(logGovernor.isSurvivalMode()).toBe(true)
})

it('finds the storage key that blocks the thread, and removes all wrappers when the measuring stops', () => {
  const { get } = platform.storage
  // Makes reading "picture" take 30 ms of fake time, so its two reads cost 60 ms. "name" takes no
  // time and isn't listed by key.
  platform.storage.get = (key) => {
    if (key === 'picture') vi.advanceTimersByTime(30)
    return get(key)
  }
  const slowGet = platform.storage.get
  const stop = startMeasuringStorage()
  for (const key of ['picture', 'name', 'picture']) platform.storage.get(key)
  expect(getStorageLoad().topKeys).toMatchObject([{ key: '读:picture', ms: 60, 次数: 2, 单次最高: 30 }])
  // Completes the window of 1,000 ms. The write then closes that window before it is counted
  // itself, which is why the report shows no writes.
  vi.advanceTimersByTime(1_000 - 60)
  platform.storage.set('name', 'a')
  expect(reportedErrors).toEqual([expect.stringContaining('3 次读 + 0 次写，累计 60.0ms（折合 60 ms/秒')])
  stop()
  expect([platform.storage.get, getStorageLoad().readsPerSec]).toEqual([slowGet, 3])
})
