/*
 * Checks row IDs with a fake clock that stands still, goes back and jumps ahead.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { generateLocalRowId } from './row-ids'

afterEach(() => void vi.useRealTimers())

it('generates unique IDs within one millisecond and after the clock was set back', () => {
  vi.useFakeTimers({ now: 5000 })
  expect([generateLocalRowId(), generateLocalRowId()]).toEqual([5000, 5001])
  vi.setSystemTime(3000)
  // The last ID was 5001, so max(3000, 5002) applies.
  expect(generateLocalRowId()).toBe(5002)
  vi.setSystemTime(9000)
  expect(generateLocalRowId()).toBe(9000)
})
