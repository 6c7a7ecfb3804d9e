import { expect, it } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getStorageSyncFormat } from './storage'

it.each([
  ['{"a":1}', { a: 1 }],
  ['http://host', 'http://host'],
  ['110105195001500021', '110105195001500021'],
  [{ a: 1 }, { a: 1 }],
])('reads %j from storage', (stored, value) => {
  installTestPlatform()
  platform.storage.set('key', stored)
  expect(getStorageSyncFormat('key')).toEqual(value)
})
