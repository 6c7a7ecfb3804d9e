/*
 * Checks the memory guard from its pure evaluations up to the question that the doctor sees. Two
 * tables test the limits of the pressure and trend functions directly. The other tests set
 * `usedMB`, which the platform reports as heap usage, and let fake time trigger the samples or set
 * a ceiling, which takes one immediately. The guard keeps its state in its module, so its counts
 * and the levels already asked carry over from one test to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type HttpReply, platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { syncProgress } from '@/sync/progress'
import { runLongTask, trackWriteRequests } from '../app-busy'
import { restartApp } from '../restart'
import { getAppMemoryPressureState, installAppMemoryPressureGuard, setMemoryCeiling } from './guard'
import { evaluateAppMemoryPressure, evaluateMemoryTrend } from './pressure'

const MB = 1_048_576
const MINUTE = 60_000

// Each limit is tested with the exact value that reaches it. With a ceiling of 200 MB, the limits
// are 160 and 184 MB, far below the fixed ones of 300 and 550 MB.
it.each<[usedMB: number | undefined, ceilingMB: number, level: string, reasons: string[]]>([
  [undefined, 500, 'unknown', ['浏览器没有提供内存数据']],
  [299, 0, 'ok', []],
  [300, 0, 'warn', ['JS 堆 300MB ≥ 300MB']],
  [550, 0, 'critical', ['JS 堆 550MB ≥ 550MB']],
  [160, 200, 'warn', ['已达自设上限 200MB 的 80%（占用 160MB）']],
  [184, 200, 'critical', ['已达自设上限 200MB 的 92%（占用 184MB）']],
])('evaluates a memory use of %s MB with a ceiling of %i MB as "%s"', (usedMB, ceilingMB, level, reasons) => {
  expect(evaluateAppMemoryPressure(usedMB && usedMB * MB, ceilingMB)).toEqual({ level, reasons })
})

// The first case meets both limits exactly, and the next two miss one each: 149 MB of growth, and
// a span of 44 minutes. In the fourth, minute 60 is compared with minute 10, not with the higher
// value at minute 0, so the growth is 220 MB.
it.each<[entries: [minute: number, usedMB: number][], growthMB: number | undefined]>([
  [
    [
      [0, 100],
      [45, 250],
    ],
    150,
  ],
  [
    [
      [0, 100],
      [45, 249],
    ],
    undefined,
  ],
  [
    [
      [1, 100],
      [45, 400],
    ],
    undefined,
  ],
  [
    [
      [0, 300],
      [10, 100],
      [60, 320],
    ],
    220,
  ],
  [[], undefined],
])(
  'finds a growth of at least 150 MB in 45 minutes or more, from pairs of minute and MB: %j → %s',
  (entries, growthMB) => {
    const trend = entries.map(([minute, usedMB]) => ({ at: minute * MINUTE, usedMB, page: '/a' }))
    const now = trend.at(-1)?.at ?? 0
    expect(evaluateMemoryTrend(trend, now)?.growthMB).toBe(growthMB)
    // Six minutes later, the last entry is older than the five minutes allowed, so even a real
    // growth is ignored.
    expect(evaluateMemoryTrend(trend, now + 6 * MINUTE)).toBeUndefined()
  },
)

let testPlatform: ReturnType<typeof installTestPlatform>
let usedMB = 0

beforeEach(() => {
  vi.useFakeTimers()
  testPlatform = installTestPlatform()
  // Reads `usedMB` at each call, so a test can change the usage between two samples.
  platform.runtime.scriptMemory = () => ({ usedBytes: usedMB * MB, limitBytes: 4_000 * MB })
})
afterEach(() => {
  // Pauses the sampling timer while the fake timers are still installed, so that no guard keeps
  // running into the next test.
  testPlatform.visibility.emit('hide')
  vi.useRealTimers()
})

it('asks for a restart once per warning level, but not while the application is busy', async () => {
  const restart = vi.spyOn(platform.runtime, 'restart')
  installAppMemoryPressureGuard()
  const getTitles = () => testPlatform.feedback.questions.map(({ title }) => title)
  const runFor = async (minutes: number, newUsedMB: number) => {
    usedMB = newUsedMB
    await vi.advanceTimersByTimeAsync(minutes * MINUTE)
  }
  // Only one sample fits into half a minute, and a question needs two in a row.
  await runFor(0.5, 320)
  expect(getTitles()).toEqual([])
  syncProgress.running = true
  // The streak is long enough from here on, so only the running synchronization holds the question
  // back.
  await runFor(2, 320)
  expect(getTitles()).toEqual([])
  let sendReply = (_: HttpReply) => {}
  platform.http.request = () =>
    new Promise((resolve) => {
      sendReply = resolve
    })
  trackWriteRequests()
  void platform.http.request({ url: '/upload', method: 'POST' })
  // The upload starts before the synchronization ends, so there is no idle moment in which a
  // sample could ask. The long task below overlaps with the upload in the same way.
  syncProgress.running = false
  await runFor(1, 320)
  expect(getTitles()).toEqual([])
  let finishTask = () => {}
  const allowSleep = vi.fn()
  platform.runtime.keepAwake = () => allowSleep
  void runLongTask(() => new Promise<void>((resolve) => (finishTask = resolve)))
  sendReply({ status: 200, data: {} })
  await runFor(1, 320)
  expect(getTitles()).toEqual([])
  expect(allowSleep).not.toHaveBeenCalled()
  finishTask()
  await runFor(1.5, 320)
  expect(getTitles()).toEqual(['建议重启 App'])
  expect(allowSleep).toHaveBeenCalledOnce()
  // The level is now critical, but the first question is at most 6.5 minutes old at the end of
  // this step, which is within the cooldown of ten minutes.
  await runFor(5, 560)
  expect(getTitles()).toHaveLength(1)
  testPlatform.feedback.answers = [true]
  await runFor(60, 560)
  expect(getTitles()).toEqual(['建议重启 App', '内存不足，请重启 App'])
  expect(restart).toHaveBeenCalledOnce()
})

it('doesn’t restart if the device can’t store all data', async () => {
  platform.storage.flush = async () => {
    throw new Error('QuotaExceededError')
  }
  expect(await restartApp()).toBe(false)
  expect(testPlatform.feedback.toasts).toEqual([expect.stringContaining('清理设备空间')])
})

it('saves a valid memory ceiling for the next start', () => {
  usedMB = 190
  // 190 MB is above 92% of 200 MB, which is 184 MB. The level is known without waiting, because
  // setting a ceiling takes a sample.
  expect(setMemoryCeiling(200)).toMatchObject({ memoryCeilingMB: 200, lastLevel: 'critical' })
  expect(setMemoryCeiling(100)).toMatchObject({ memoryCeilingMB: 200 })
  installAppMemoryPressureGuard()
  expect(getAppMemoryPressureState().memoryCeilingMB).toBe(200)
  setMemoryCeiling(0)
  // Written directly to the storage, because `setMemoryCeiling` would reject a value below 128.
  platform.storage.set('appMemoryCeilingMegabytes', 64)
  installAppMemoryPressureGuard()
  expect(getAppMemoryPressureState().memoryCeilingMB).toBe(0)
})
