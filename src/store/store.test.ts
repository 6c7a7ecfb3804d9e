/*
 * Tests the stores on a test platform with a real sequence of saving, restarting and restoring. A
 * restart is imitated by dropping what is held in memory, while the storage and the database stay
 * as they are. This shows which of the two a value comes back from. The remaining tests cover the
 * token's expiry, the limit of the error list, and the reading of permissions.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { getLoginInfo, getSetOptions, invalidateBigDataCache, removeCachedConfig } from '@/config/cache'
import { initTable, openDatabase } from '@/database/connection'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { useAppStore } from './app'
import { useErrorStore } from './errors'
import { useUserStore } from './user'

/**
 * Both steps are needed: a new Pinia alone would fill its stores from the cache that is still in
 * memory.
 */
const simulateRestart = () => {
  invalidateBigDataCache()
  setActivePinia(createPinia())
}

// The platform comes first because the later steps work on it, and the database must be open
// before its table can be created.
beforeEach(async () => {
  installTestPlatform()
  simulateRestart()
  await openDatabase()
  await initTable('system_config')
})

it.each([
  ['sets the defaults', {}, {}],
  [
    'uses the last value of a repeated key',
    [
      { key: 'a', value: 1 },
      { key: 'a', value: 2 },
    ],
    { a: 2 },
  ],
  ['ignores anything but records and lists', 'text', {}],
  [
    'overwrites only settings that the server may impose',
    {
      followPhoto: true,
      usePlatformRegion: true,
      appOptionConfig: {
        followPhoto: { value: false },
        usePlatformRegion: { show: true },
        other: { value: 1 },
      },
    },
    { followPhoto: false, usePlatformRegion: true },
  ],
  [
    'also accepts imposed settings in a list',
    {
      followPhoto: true,
      appOptionConfig: [
        { key: 'followPhoto', value: false },
        { key: 'uploadDrugCategory', value: { value: true, show: true } },
        { key: 'usePlatformRegion', value: { show: true } },
      ],
    },
    { followPhoto: false, uploadDrugCategory: true },
  ],
  ['leaves the house number check on for 0', { houseNumCheck: 0 }, {}],
  ['switches the house number check off for false', { houseNumCheck: false }, { houseNumCheck: false }],
])('toSetOptions %s', (_what, update, expected) => {
  const appStore = useAppStore()
  appStore.toSetOptions(update)
  // `appOptionConfig` is merged like any other key and so remains in the settings. It is set aside
  // because the expected values don't list it.
  const { appOptionConfig, ...options } = appStore.setOptions
  // The two switches are present even after an empty update, since merging always sets them to
  // true or false.
  expect(options).toEqual({ houseNumCheck: true, personSignSelfServicePackage: false, ...expected })
  // The cache and the store share one object, because the state takes whatever `setCachedConfig`
  // returns.
  expect(getSetOptions()).toBe(appStore.setOptions)
})

it('restores settings and login after a restart, even if only the database still has them', async () => {
  const appStore = useAppStore()
  // The state is set before the function first waits, so the next lines already build on these
  // settings. The undefined option disappears in the copy made through JSON.
  appStore.saveSetOptions({ followPhoto: true, openInputterPopup: undefined })
  appStore.setLoginInfo({ account: 'a', passwordMd5: 'b' })
  appStore.toSetOptions({ usePlatformRegion: true })
  // A copy to compare with after the stores have been replaced.
  const options = { ...appStore.setOptions }
  expect(options).toMatchObject({ followPhoto: true, usePlatformRegion: true })

  simulateRestart()
  expect(useAppStore().setOptions).toEqual(options)
  expect(useAppStore().loginInfo).toEqual({ account: 'a', passwordMd5: 'b' })

  const readSavedRows = () => platform.sqlite.query('korvel', 'SELECT 1 FROM system_config')
  // `keep` doesn't wait for the database, so the test has to. The settings are saved twice and the
  // login once, which makes two rows, one for each key.
  await vi.waitFor(async () => expect(await readSavedRows()).toHaveLength(2))
  removeCachedConfig('setOptions')
  removeCachedConfig('loginInfo')
  // Without another restart, the values would still be in memory and the database wouldn't be put
  // to the test.
  simulateRestart()
  // Shows that the login is really gone before it is restored.
  expect(useAppStore().loginInfo).toEqual({})
  await useAppStore().initConfigFromSQLite()
  expect(useAppStore().setOptions).toEqual(options)
  // Reads through the cache, to check that restoring reaches more than the store's state.
  expect(getLoginInfo()).toEqual({ account: 'a', passwordMd5: 'b' })
})

it('treats a login as valid until its token expires', () => {
  // The clock must be replaced before the expiry is calculated, so that both follow the same time.
  vi.useFakeTimers()
  useUserStore().setToken({ token: 't', tokenExpired: Date.now() + 1000 })
  simulateRestart()
  const user = useUserStore()
  expect(user.isTokenValid()).toBe(true)
  // Advances exactly to the expiry, at which the token is no longer valid.
  vi.advanceTimersByTime(1000)
  expect(user.isTokenValid()).toBe(false)
  user.removeToken()
  // Removing the token must leave no key behind, not even one with an empty value.
  expect(platform.storage.keys()).toEqual([])
  vi.useRealTimers()
})

it('keeps the last hundred errors with the page on which they occurred', async () => {
  await platform.navigation.open('/pages/info?id=1')
  platform.storage.set('appVersionCode', 7)
  const errors = useErrorStore()
  // Adds 101 errors, e0 to e100, so that exactly the oldest, e0, is dropped.
  for (let i = 0; i <= 100; i++) errors.add({ err: `e${i}`, info: '', time: '' })
  expect(errors.logs).toHaveLength(100)
  // The route comes from the open page, without its parameters. The stored number 7 is read as
  // text, and the missing version as "".
  expect(errors.logs[0]).toMatchObject({
    err: 'e100',
    route: '/pages/info',
    appVersionCode: '7',
    dbMigrationVersion: '',
  })
  expect(errors.logs.at(-1)?.err).toBe('e1')
})

it('reads which menus are allowed and which buttons a page has', () => {
  const appStore = useAppStore()
  appStore.setMenuPermission([
    { id: 1, code: 'visits', path: 'followvisit', isOpen: 1, status: 1 },
    { id: 2, code: 'closed', path: 'jktj', isOpen: 0, status: 1 },
    { id: 3, path: 'text', isOpen: '0' },
    { id: 10, parentId: '1', category: 2, path: 'handleEdit?a=1', sort: 3 },
    { id: 11, parentId: 'visits', category: '2', path: 'gotoCreat', isOpen: 0 },
    { id: 12, parentId: 1, category: 2, path: 'unheard-of', sort: 1 },
    { id: 13, parentId: 3, category: 2, path: 'handleDel' },
  ])
  expect(Object.fromEntries(appStore.menuPermission)).toMatchObject({
    followvisit: true,
    visits: true,
    jktj: false,
    closed: false,
    text: true,
  })
  const getButtonPaths = (location?: 'toolbar' | 'table') =>
    appStore.getPageButtons('visits', location).map(({ path }) => path)
  // The three buttons name their parent as "1", "visits" and 1, yet belong to the same page. They
  // are ordered by `sort`: missing, 1 and 3.
  expect(getButtonPaths()).toEqual(['gotoCreat', 'unheard-of', 'handleEdit?a=1'])
  expect(getButtonPaths('toolbar')).toEqual(['gotoCreat'])
  // The unknown path is among the row buttons because of the default configuration.
  expect(getButtonPaths('table')).toEqual(['unheard-of', 'handleEdit?a=1'])

  appStore.setMenuPermission([])
  // A second call replaces the earlier permissions instead of adding to them.
  expect([appStore.menuPermission.size, appStore.getPageButtons('visits').length]).toEqual([0, 0])
})
