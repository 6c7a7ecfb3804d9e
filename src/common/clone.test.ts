/*
 * Tests that a copy is independent of its source, and what comes back when there is nothing to
 * copy or copying fails.
 */
import { expect, it, vi } from 'vitest'
import { safeDeepClone } from './clone'

it('copies nested values', () => {
  const record = { rows: [{ drugName: '' }] }
  const copy = safeDeepClone(record)
  copy.rows[0]!.drugName = '氨氯地平'
  expect(record.rows[0]!.drugName).toBe('')
})

// Null yields a copy of the fallback, whereas JSON.stringify throws on the circular value and the
// fallback itself is returned.
it('returns the fallback for an empty or circular value', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const circular: { self?: unknown } = {}
  circular.self = circular
  const fallback = { type: 1 }
  expect(safeDeepClone(null, fallback)).toEqual(fallback)
  expect(safeDeepClone(null, fallback)).not.toBe(fallback)
  expect(safeDeepClone(circular, fallback)).toBe(fallback)
})
