/*
 * Checks that a setting survives in either of its two places, the table `system_config` and the
 * key-value storage, and which of them wins. Each test starts with a new platform and an open
 * database that has this table. The spy on `console.error` is shared, so its calls are cleared
 * before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { initTable, openDatabase, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getSystemConfig, saveSystemConfig, syncLocalToSQLite } from './system-config'

const errorLog = vi.spyOn(console, 'error').mockImplementation(() => {})

beforeEach(async () => {
  installTestPlatform()
  errorLog.mockClear()
  await openDatabase()
  await initTable('system_config')
})

it('reads a saved value from the table rather than from the storage', async () => {
  const value = { name: "O'Neill", list: [1, '2'] }
  expect(await saveSystemConfig('setOptions', value)).toBe(true)
  platform.storage.set('setOptions', '{"name":"older"}')
  expect(await getSystemConfig('setOptions')).toEqual(value)
  expect(platform.storage.get('setOptions')).toBe(JSON.stringify(value))
})

it('saves to the table while the database is still being opened', async () => {
  // Replaces the platform whose database `beforeEach` has opened, so that the save really starts
  // during the preparation.
  installTestPlatform()
  const preparation = prepareDatabase()
  expect(await saveSystemConfig('loginInfo', { account: 'a' })).toBe(true)
  await preparation
})

it.each([
  ['no stored value', undefined, undefined, 'fallback'],
  ['a value only in the storage', undefined, '{"a":1}', { a: 1 }],
  ['a damaged row', '{"a":', '{"a":1}', { a: 1 }],
  ['a damaged row and storage', '{', '{', 'fallback'],
])('reads the table, then the storage, then the default: %s', async (_what, row, stored, expected) => {
  // Names no columns, so the values follow the schema's order: key, value, update time.
  if (row) await platform.sqlite.run('korvel', "INSERT INTO system_config VALUES ('k', ?, 1)", [row])
  if (stored) platform.storage.set('k', stored)
  expect(await getSystemConfig<unknown>('k', 'fallback')).toEqual(expected)
  // A damaged row must not be copied over the value in the storage, which may be the only good
  // one.
  expect(platform.storage.get('k')).toBe(stored)
})

it('saves a value in the storage if the table can’t be written, and logs no password', async () => {
  platform.sqlite.run = async (_name, _sql, values) => {
    // The message quotes the written values, so logging the error unmasked would reveal the
    // password hash.
    throw new Error(`disk full while writing ${values}`)
  }
  expect(await saveSystemConfig('loginInfo', { account: 'a', passwordMd5: '5f4dcc3b' })).toBe(false)
  expect(platform.storage.get('loginInfo')).toContain('5f4dcc3b')
  expect(errorLog).toHaveBeenCalled()
  expect(errorLog.mock.calls.flat().map(String).join()).not.toContain('5f4dcc3b')
})

it('copies the settings from the storage to the table', async () => {
  platform.storage.set('sysWebUrl', 'http://a')
  // Stored as an object, unlike the address above: objects are converted to JSON, while text is
  // copied unchanged.
  platform.storage.set('setOptions', { a: 1 })
  await syncLocalToSQLite()
  expect(await sqlModel('SELECT config_key, config_value FROM system_config ORDER BY config_key')).toEqual([
    { config_key: 'setOptions', config_value: '{"a":1}' },
    { config_key: 'sysWebUrl', config_value: 'http://a' },
  ])
})
