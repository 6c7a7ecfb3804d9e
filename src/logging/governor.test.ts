/*
 * Checks which entries the governor lets through when they repeat, exceed the budget of a second
 * or follow a stall. The governor keeps its counters in module variables, so every test shares
 * them, and the hook below resets them through a fake clock and two calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type LogEntry, type LogLevel, logGovernor } from './governor'

let now = Date.parse('2026-05-01T08:00:00')

beforeEach(() => {
  now += 3_600_000 // begins a new second, with a full budget
  vi.useFakeTimers({ now })
  logGovernor.configure({ exitSurvival: true })
  logGovernor.resetRepeats()
})
afterEach(() => vi.useRealTimers())

const createEntry = (level: LogLevel, key?: unknown[]): LogEntry => ({ channel: 'file', level, key })
const countAdmitted = (count: number, create: (index: number) => LogEntry) =>
  Array.from({ length: count }, (_, index) => logGovernor.admit(create(index))).filter(Boolean).length

it.each([
  { what: 'the same tag', count: 3, make: () => createEntry('info', ['SYNC']) },
  { what: 'the same error', count: 3, make: () => createEntry('error', ['SYNC']) },
  {
    what: 'keys that differ only after 120 characters',
    count: 3,
    // Only the first 120 characters of a text count towards the key, so the index at the end is
    // lost and all 130 entries are repeats of one.
    make: (i: number) => createEntry('info', [`${'x'.repeat(120)}${i}`]),
  },
  { what: 'no key', count: 60, make: () => createEntry('info') },
  { what: 'the level "error" and no key', count: 120, make: () => createEntry('error') },
])('admits $count entries at once with $what', ({ count, make }) => {
  // 130 exceeds even the larger budget of 120, so each count shows the limit that applied. The
  // clock stands still meanwhile, so nothing is refilled.
  expect(countAdmitted(130, make)).toBe(count)
})

it('admits a repeated entry again five seconds after the first one', () => {
  expect(countAdmitted(4, () => createEntry('info', ['SYNC']))).toBe(3)
  // The window runs from the first entry, and dropped repeats don't extend it: 4,999 ms is still
  // inside, 5,000 ms starts a new count.
  vi.advanceTimersByTime(4_999)
  expect(logGovernor.admit(createEntry('info', ['SYNC']))).toBe(false)
  expect(logGovernor.getStats().lastDropReason).toBe('repeat')
  vi.advanceTimersByTime(1)
  expect(countAdmitted(4, () => createEntry('info', ['SYNC']))).toBe(3)
})

it('admits only errors for the rest of a second if logging to the console has taken too long', () => {
  logGovernor.admit(createEntry('info'))
  // The cost of critical calls isn't charged, so these 50 ms leave the budget of 6 ms untouched.
  logGovernor.reportCost(50, true)
  expect(logGovernor.logEnabled('debug')).toBe(true)
  logGovernor.reportCost(6)
  expect([logGovernor.admit(createEntry('warn')), logGovernor.admit(createEntry('error'))]).toEqual([
    false,
    true,
  ])
  expect(logGovernor.getStats().lastDropReason).toBe('ms-budget')
  vi.advanceTimersByTime(1_000)
  expect(logGovernor.admit(createEntry('warn'))).toBe(true)
})

it('admits only errors for a minute after the application has stalled', () => {
  logGovernor.noteStall(900)
  vi.advanceTimersByTime(50_000)
  logGovernor.noteStall(900)
  // The second stall restarted the minute. Exactly 60,000 ms after it still counts as survival
  // mode, one more millisecond doesn't.
  vi.advanceTimersByTime(60_000)
  expect([logGovernor.admit(createEntry('warn')), logGovernor.admit(createEntry('error'))]).toEqual([
    false,
    true,
  ])
  expect([logGovernor.logEnabled('warn'), logGovernor.logEnabled('error')]).toEqual([false, true])
  vi.advanceTimersByTime(1)
  // Must come before isSurvivalMode, which only reads the flag: it is admit that ends the mode
  // once the minute is over.
  expect(logGovernor.admit(createEntry('warn'))).toBe(true)
  expect(logGovernor.isSurvivalMode()).toBe(false)
})
