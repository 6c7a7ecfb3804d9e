/*
 * Checks that the shared readers and the storage agree when values are set, synced, removed or
 * invalidated, and what callers see when the storage changes behind the cache.
 */
import { beforeEach, expect, it } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import {
  getSetOptions,
  getSysWebUrl,
  invalidateBigDataCache,
  removeCachedConfig,
  setCachedConfig,
  syncConfigToStorage,
} from './cache'

beforeEach(() => {
  installTestPlatform()
  // The readers live as long as the module, so a value that the previous test cached could
  // otherwise still be returned.
  invalidateBigDataCache()
})

it('caches known settings, and writes all others directly to the storage', () => {
  setCachedConfig('setOptions', { followPhoto: true })
  expect(getSetOptions()).toEqual({ followPhoto: true })
  expect(syncConfigToStorage('setOptions', { followPhoto: true })).toBe(false)
  removeCachedConfig('setOptions')
  expect(getSetOptions()).toEqual({})

  setCachedConfig('sysWebUrl', 'http://a')
  setCachedConfig('other', 'plain')
  expect(syncConfigToStorage('another', { a: 1 })).toBe(true)
  expect(['sysWebUrl', 'other', 'another'].map(platform.storage.get)).toEqual([
    'http://a',
    'plain',
    '{"a":1}',
  ])
})

it('keeps the cached value until it is invalidated, even if other code has stored a new one', () => {
  // Caches the fallback '', which then counts as current for 60 seconds.
  getSysWebUrl()
  platform.storage.set('sysWebUrl', 'http://b')
  expect(getSysWebUrl()).toBe('')
  invalidateBigDataCache('sysWebUrl')
  expect(getSysWebUrl()).toBe('http://b')
})
