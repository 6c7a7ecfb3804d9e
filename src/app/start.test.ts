/*
 * Checks when warnIfClocksDiffer asks the doctor to correct the date, with the device's clock
 * fixed at 10:00 on 31 January 2027.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { warnIfClocksDiffer } from './start'

let testPlatform: ReturnType<typeof installTestPlatform>

beforeEach(() => {
  testPlatform = installTestPlatform()
  // The first eight digits are the release date, 20261229. The host date 20200101 is smaller, so
  // that case gives no warning.
  platform.runtime.versionCode = 2026122901
  vi.useFakeTimers({ now: new Date('2027-01-31T10:00') })
})
afterEach(() => void vi.useRealTimers())

it.each([
  ['warns if the host has another day', '2026-12-31T10:00', true],
  ['accepts a host that is 20 minutes ahead', '2027-01-31T10:20', false],
  ['accepts a host that is 8 hours behind on the same day', '2027-01-31T02:00', false],
  ['ignores a host with a date before the release', '2020-01-01T00:00', false],
])('compares the device’s date with the host’s: %s', (_, hostTime, shouldWarn) => {
  warnIfClocksDiffer(Date.parse(hostTime))
  expect(testPlatform.feedback.questions).toHaveLength(shouldWarn ? 1 : 0)
  // The text names the device's date first, then the host's.
  if (shouldWarn) expect(testPlatform.feedback.questions[0]!.content).toMatch(/2027年1月31日.*2026年12月31日/)
})
