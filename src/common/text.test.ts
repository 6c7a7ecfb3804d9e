/*
 * Checks size formatting, JSON parsing with a fallback, and name cleaning.
 */
import { expect, it, vi } from 'vitest'
import { cleanTypedName, formatBytes, formatSize, safeParse } from './text'

// The last size exceeds the largest unit, so it stays in TB as 1024.
it.each([
  [undefined, '0 B', 'n/a'],
  [0, '0 B', 'n/a'],
  [512, '512.00 B', '512 B'],
  [1536, '1.50 KB', '1.5 KB'],
  [1048576, '1.00 MB', '1.0 MB'],
  [1024 ** 5, '1024.00 TB', '1024.0 TB'],
])('formats a size of %s bytes', (bytes, size, short) => {
  expect(formatSize(bytes)).toBe(size)
  expect(formatBytes(bytes ?? 0)).toBe(short)
})

it('parses a record, or returns the fallback', () => {
  // Keeps the expected error for the incomplete JSON out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const record = { a: 1 }
  expect(safeParse(record)).toBe(record)
  expect(safeParse('{"a":1}')).toEqual(record)
  expect([null, '', '{"a":'].map((value) => safeParse(value, record))).toEqual([record, record, record])
})

// Only spaces between single Chinese characters disappear, so the one between longer name parts
// stays.
it.each([
  ['　王　伟\t', '王伟'],
  ['\u202d阿依古丽 买买提\u202c ', '阿依古丽 买买提'],
  ['María Elena', 'María Elena'],
  ['阿依古丽。买买提。\u202c', '阿依古丽。买买提'],
])('cleans the typed name %j to %j', (typed, name) => {
  expect(cleanTypedName(typed)).toBe(name)
})
