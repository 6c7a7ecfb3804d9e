/*
 * Stores plain passwords in the three places that can hold them, runs the replacement once and
 * reads the records back through the functions the application uses.
 */
import { expect, it, vi } from 'vitest'
import { getLoginInfo } from '@/config/cache'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { readSyncForm } from '@/sync/sync-form'
import { recentAccounts } from './recent-logins'
import { replaceStoredPasswords } from './stored-passwords'

// This promise never settles, so the database write that waits for it never starts, and the test
// covers only the cache and the storage.
vi.mock('@/database/ready', () => ({ waitForSqliteReady: () => new Promise(() => {}) }))

it('replaces stored plain passwords with their digests', () => {
  installTestPlatform()
  const login = { account: 'a', password: 'secret' }
  const digest = '5ebe2294ecd0e0f08eab7690d2a6ee69'
  platform.storage.set('loginInfo', JSON.stringify(login))
  // The second account already has a digest and must come through unchanged.
  platform.storage.set('accountList', [login, { account: 'b', passwordMd5: 'known' }])
  platform.storage.set('syncInfo', { ...login, posturl: 'http://server' })
  replaceStoredPasswords()

  expect(getLoginInfo()).toEqual({ account: 'a', passwordMd5: digest })
  expect(recentAccounts.all().map(({ passwordMd5 }) => passwordMd5)).toEqual([digest, 'known'])
  expect(readSyncForm()).toMatchObject({ account: 'a', passwordMd5: digest, password: '' })
  // Searches the values under all keys, so a plain copy left anywhere in the storage fails the
  // test.
  const storedValues = platform.storage.keys().map((key) => JSON.stringify(platform.storage.get(key)))
  expect(storedValues.join()).not.toContain('secret')
})
