import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { warnIfClocksDiffer } from './start'

let device: ReturnType<typeof installTestPlatform>

beforeEach(() => {
  device = installTestPlatform()
  platform.runtime.versionCode = 2026122901
  vi.useFakeTimers({ now: new Date('2027-01-31T10:00') })
})
afterEach(() => void vi.useRealTimers())

it.each([
  ['another day', '2026-12-31T10:00', true],
  ['a little before midnight', '2027-01-31T10:20', false],
  ['another hour of the day', '2027-01-31T02:00', false],
  ['a host at a day that has long passed', '2020-01-01T00:00', false],
])('compares the clock with that of the host: %s', (_, hostTime, isAsked) => {
  warnIfClocksDiffer(Date.parse(hostTime))
  expect(device.feedback.questions).toHaveLength(isAsked ? 1 : 0)
  if (isAsked) expect(device.feedback.questions[0]!.content).toMatch(/2027年1月31日.*2026年12月31日/)
})
