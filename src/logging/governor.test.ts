import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { governor, type LogEntry, type LogLevel } from './governor'

let now = Date.parse('2026-05-01T08:00:00')

beforeEach(() => {
  now += 3_600_000 // a new second, whatever the last test left
  vi.useFakeTimers({ now })
  governor.configure({ exitSurvival: true })
  governor.resetRepeats()
})
afterEach(() => vi.useRealTimers())

const entry = (level: LogLevel, key?: unknown[]): LogEntry => ({ channel: 'file', level, key })
const admitted = (count: number, make: (index: number) => LogEntry) =>
  Array.from({ length: count }, (_, index) => governor.admit(make(index))).filter(Boolean).length

it.each([
  { what: 'the same tag', count: 3, make: () => entry('info', ['SYNC']) },
  { what: 'the same error', count: 3, make: () => entry('error', ['SYNC']) },
  {
    what: 'texts that differ only far behind',
    count: 3,
    make: (i: number) => entry('info', [`${'x'.repeat(120)}${i}`]),
  },
  { what: 'entries without a key', count: 60, make: () => entry('info') },
  { what: 'errors without a key', count: 120, make: () => entry('error') },
])('$what: $count pass at once', ({ count, make }) => {
  expect(admitted(130, make)).toBe(count)
})

it('forgets a repeat five seconds after its first entry', () => {
  expect(admitted(4, () => entry('info', ['SYNC']))).toBe(3)
  vi.advanceTimersByTime(4_999)
  expect(governor.admit(entry('info', ['SYNC']))).toBe(false)
  expect(governor.getStats().lastDropReason).toBe('repeat')
  vi.advanceTimersByTime(1)
  expect(admitted(4, () => entry('info', ['SYNC']))).toBe(3)
})

it('stops what is not critical when the console has used up its time, until the next second', () => {
  governor.admit(entry('info'))
  governor.reportCost(50, true)
  expect(governor.logEnabled('debug')).toBe(true)
  governor.reportCost(6)
  expect([governor.admit(entry('warn')), governor.admit(entry('error'))]).toEqual([false, true])
  expect(governor.getStats().lastDropReason).toBe('ms-budget')
  vi.advanceTimersByTime(1_000)
  expect(governor.admit(entry('warn'))).toBe(true)
})

it('lets only errors pass until a minute after the last stall', () => {
  governor.noteStall(900)
  vi.advanceTimersByTime(50_000)
  governor.noteStall(900)
  vi.advanceTimersByTime(60_000)
  expect([governor.admit(entry('warn')), governor.admit(entry('error'))]).toEqual([false, true])
  expect([governor.logEnabled('warn'), governor.logEnabled('error')]).toEqual([false, true])
  vi.advanceTimersByTime(1)
  expect(governor.admit(entry('warn'))).toBe(true)
  expect(governor.isSurvivalMode()).toBe(false)
})
