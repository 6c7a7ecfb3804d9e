import { expect, it, vi } from 'vitest'
import { safeDeepClone } from './clone'

it('copies all the way down', () => {
  const record = { rows: [{ drugName: '' }] }
  const copy = safeDeepClone(record)
  copy.rows[0]!.drugName = '氨氯地平'
  expect(record.rows[0]!.drugName).toBe('')
})

it('falls back when there is nothing to copy', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const circle: { self?: unknown } = {}
  circle.self = circle
  const fallback = { type: 1 }
  expect(safeDeepClone(null, fallback)).toEqual(fallback)
  expect(safeDeepClone(null, fallback)).not.toBe(fallback)
  expect(safeDeepClone(circle, fallback)).toBe(fallback)
})
