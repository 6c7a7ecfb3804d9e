/*
 * Checks that only suitable texts are parsed: as a number, the 18-digit ID would be rounded, so it
 * must come back as the same text.
 */
import { expect, it } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getStorageSyncFormat } from './storage'

it.each([
  ['{"a":1}', { a: 1 }],
  ['http://host', 'http://host'],
  ['110105195001500021', '110105195001500021'],
  [{ a: 1 }, { a: 1 }],
])('parses stored JSON objects, and returns other values unchanged: %j', (storedValue, value) => {
  installTestPlatform()
  platform.storage.set('key', storedValue)
  expect(getStorageSyncFormat('key')).toEqual(value)
})
