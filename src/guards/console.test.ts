/*
 * Tests the console guard against spies that collect what would really be printed. The spies are
 * installed before the guard, so the guard wraps them, and a line in the list has passed its
 * filters. The hooks that the guard exposes on the global object set the level, mute the output
 * and repeat the wrapping check.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { installTestPlatform } from '@/platform/testing'
import { installConsoleGuard, shortenArgs } from './console'

const consoleHooks = globalThis as typeof globalThis &
  Record<'__logLevel' | '__logMute' | '__guardCheck', (name?: string) => unknown>
const printedLines: unknown[][] = []

beforeEach(() => {
  vi.useFakeTimers()
  installTestPlatform()
  for (const method of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...args) => void printedLines.push([method, ...args]))
  }
  installConsoleGuard()
  // The guard's state outlives a test. Setting the level also lifts a mute and starts new rate
  // windows.
  consoleHooks.__logLevel('error')
  // Setting the level prints a confirmation, which must not count as output of the test.
  printedLines.length = 0
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('prints at most 20 errors in 3 seconds, and then the number of the others', () => {
  console.info('quiet')
  for (let i = 0; i < 25; i++) console.error(`broken ${i}`)
  vi.advanceTimersByTime(3_000)
  console.error('broken again')
  // 20 of the 25 errors, one notice about the other 5, and the error that opened the new window.
  // The info line is missing because the level is 'error'.
  expect(printedLines).toHaveLength(22)
  expect(printedLines.slice(-2)).toEqual([
    ['error', '[ConsoleGuard] 上一窗口另有 5 条 error 被限流丢弃'],
    ['error', 'broken again'],
  ])
})

it.each([
  ['info', 'error info'],
  ['warn', 'error'],
  ['nonsense', 'error'],
  ['off', ''],
])('respects the log level "%s"', (level, expectedMethods) => {
  // An unknown name leaves the level as it was, so 'nonsense' behaves like the 'error' set before
  // each test.
  consoleHooks.__logLevel(level)
  printedLines.length = 0
  vi.advanceTimersByTime(10_000)
  console.error(level)
  console.info(level)
  console.debug(level)
  expect(printedLines.map(([method]) => method).join(' ')).toBe(expectedMethods)
})

it('wraps a console method again if other code has replaced it', () => {
  expect(consoleHooks.__guardCheck()).toBe(false)
  console.error = (...args) => void printedLines.push(['other', ...args])
  expect(consoleHooks.__guardCheck()).toBe(true)
  // The mute also silences the replacement 'other', which shows that the new wrapper sits around
  // it.
  consoleHooks.__logMute()
  console.error('x')
  expect(printedLines).toEqual([])
})

/**
 * With 20 keys it exceeds the limit of 12, so the preview lists k0 to k11 and the total.
 */
const wideObject = Object.fromEntries(Array.from({ length: 20 }, (_, i) => [`k${i}`, i]))
it.each<[unknown[], unknown[]]>([
  [['x'.repeat(5_000)], [`${'x'.repeat(2_000)}…[5000字]`]],
  [
    [Array(12).fill(0), Array(13).fill(0)],
    [Array(12).fill(0), '[Array(13)]'],
  ],
  [[wideObject], ['{k0,k1,k2,k3,k4,k5,k6,k7,k8,k9,k10,k11,… 共20个字段}']],
  [
    [1, 2, 3, 4, 5],
    [1, 2, 3, '…(另有 2 个参数)'],
  ],
  [
    ['失败', { residentName: '王秀英', token: 'abc', n: 1 }],
    ['失败', { residentName: '***', token: '***', n: 1 }],
  ],
])('shortens %j and masks personal data', (args, shownArgs) => {
  expect(shortenArgs(args)).toEqual(shownArgs)
})
