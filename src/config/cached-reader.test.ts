/*
 * Runs readers on a test platform with a fake clock, so that expiry can be checked to the
 * millisecond. Each test creates its own reader, which starts without a cached value. The results
 * are judged by object identity, the reader's counters, storage calls and warnings.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { createCachedReader } from './cached-reader'

const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})

beforeEach(() => {
  vi.useFakeTimers()
  installTestPlatform()
  warn.mockClear()
})

it.each([
  [undefined, []],
  ['', []],
  ['  ', []],
  ['null', []],
  ['{"passwordMd5":"5f4dcc3b', []],
  ['["a"]', ['a']],
  [['b'], ['b']],
])('returns the fallback unless a valid list is stored: %j → %j', (stored, value) => {
  platform.storage.set('list', stored)
  expect(createCachedReader<unknown>('list', { fallback: [] })()).toEqual(value)
  // The cut-off JSON holds login data, which the parser's error could quote, so the warning must
  // not pass that error on.
  expect(JSON.stringify(warn.mock.calls)).not.toContain('5f4d')
})

it('reads the storage again after a minute, and parses the text only if it has changed', () => {
  platform.storage.set('options', '{"a":1}')
  const read = createCachedReader<{ a?: number }>('options', { fallback: {} })
  const parse = vi.spyOn(JSON, 'parse')
  const firstValue = read()

  vi.advanceTimersByTime(59_999)
  expect(read()).toBe(firstValue)
  expect(read.stats()).toMatchObject({ 真实同步读: 1, 命中缓存: 1 })

  // At exactly 60,000 ms the age is no longer below `ttl`, so the storage is read. This also
  // restarts the period, which is why {"a":2} stays unnoticed until the invalidation.
  vi.advanceTimersByTime(1)
  expect(read()).toBe(firstValue)
  expect(read.stats()).toMatchObject({ 真实同步读: 2 })
  expect(parse).toHaveBeenCalledTimes(1)

  platform.storage.set('options', '{"a":2}')
  expect(read()).toEqual({ a: 1 })
  read.invalidate()
  expect(read()).toEqual({ a: 2 })
})

it('writes a changed value once, and returns it without reading the storage', () => {
  const read = createCachedReader<{ a?: number }>('options', { fallback: {} })
  const set = vi.spyOn(platform.storage, 'set')
  expect(read.setIfChanged({ a: 1 })).toBe(true)
  expect(read.setIfChanged({ a: 1 })).toBe(false)
  expect(set.mock.calls).toEqual([['options', '{"a":1}']])
  expect(read()).toEqual({ a: 1 })
  expect(read.stats().真实同步读).toBe(0)
})

it('stores and returns an address as plain text', () => {
  const read = createCachedReader('url', { mode: 'raw', fallback: '' })
  read.set('http://192.168.0.5:8080')
  expect(platform.storage.get('url')).toBe('http://192.168.0.5:8080')
  read.invalidate()
  expect(read()).toBe('http://192.168.0.5:8080')
})

it('returns the original fallback after a removal, even if a caller has modified the returned object', () => {
  const read = createCachedReader<{ a?: number }>('options', { fallback: {} })
  // Changes the cached object itself. The fallback stays {} because the reader only hands out
  // clones of it.
  read().a = 1
  expect(read.remove()).toEqual({})
})

it('keeps the last value if the storage fails', () => {
  const read = createCachedReader<{ a?: number }>('options', { fallback: {} })
  read.set({ a: 1 })
  const throwDiskFull = () => {
    throw new Error('disk full')
  }
  Object.assign(platform.storage, { get: throwDiskFull, set: throwDiskFull })
  read.invalidate()
  expect(read()).toEqual({ a: 1 })
  expect(read.set({ a: 2 })).toEqual({ a: 2 })
  expect(read()).toEqual({ a: 2 })
  // One warning is from the failed read, one from the failed write. The last read is a cache hit,
  // because `set` updates the cache even if the storage throws.
  expect(warn).toHaveBeenCalledTimes(2)
})
