import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { getLoginInfo, getSetOptions, invalidateBigDataCache, removeCachedConfig } from '@/config/cache'
import { initTable, openDatabase } from '@/database/connection'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { useAppStore } from './app'
import { useErrorStore } from './errors'
import { useUserStore } from './user'

const restart = () => {
  invalidateBigDataCache()
  setActivePinia(createPinia())
}

beforeEach(async () => {
  installTestPlatform()
  restart()
  await openDatabase()
  await initTable('system_config')
})

it.each([
  ['gives the defaults', {}, {}],
  [
    'takes the last of equal keys',
    [
      { key: 'a', value: 1 },
      { key: 'a', value: 2 },
    ],
    { a: 2 },
  ],
  ['ignores what is neither record nor list', 'text', {}],
  [
    'lets the server impose its own settings only',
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
    'lets the server impose them in a list, too',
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
  ['turns the house number check off by false alone', { houseNumCheck: 0 }, {}],
  ['turns it off', { houseNumCheck: false }, { houseNumCheck: false }],
])('toSetOptions %s', (_what, update, expected) => {
  const store = useAppStore()
  store.toSetOptions(update)
  const { appOptionConfig, ...options } = store.setOptions
  expect(options).toEqual({ houseNumCheck: true, personSignSelfServicePackage: false, ...expected })
  expect(getSetOptions()).toBe(store.setOptions)
})

it('has settings and login after a restart, and from the database when the storage was lost', async () => {
  const store = useAppStore()
  store.saveSetOptions({ followPhoto: true, openInputterPopup: undefined })
  store.setLoginInfo({ account: 'a', passwordMd5: 'b' })
  store.toSetOptions({ usePlatformRegion: true })
  const options = { ...store.setOptions }
  expect(options).toMatchObject({ followPhoto: true, usePlatformRegion: true })

  restart()
  expect(useAppStore().setOptions).toEqual(options)
  expect(useAppStore().loginInfo).toEqual({ account: 'a', passwordMd5: 'b' })

  const saved = () => platform.sqlite.query('korvel', 'SELECT 1 FROM system_config')
  await vi.waitFor(async () => expect(await saved()).toHaveLength(2))
  removeCachedConfig('setOptions')
  removeCachedConfig('loginInfo')
  restart()
  expect(useAppStore().loginInfo).toEqual({})
  await useAppStore().initConfigFromSQLite()
  expect(useAppStore().setOptions).toEqual(options)
  expect(getLoginInfo()).toEqual({ account: 'a', passwordMd5: 'b' })
})

it('counts a login until its token expires', () => {
  vi.useFakeTimers()
  useUserStore().setToken({ token: 't', tokenExpired: Date.now() + 1000 })
  restart()
  const user = useUserStore()
  expect(user.isTokenValid()).toBe(true)
  vi.advanceTimersByTime(1000)
  expect(user.isTokenValid()).toBe(false)
  user.removeToken()
  expect(platform.storage.keys()).toEqual([])
  vi.useRealTimers()
})

it('keeps the latest hundred errors with the page they arose on', async () => {
  await platform.navigation.open('/pages/info?id=1')
  platform.storage.set('appVersionCode', 7)
  const errors = useErrorStore()
  for (let i = 0; i <= 100; i++) errors.add({ err: `e${i}`, info: '', time: '' })
  expect(errors.logs).toHaveLength(100)
  expect(errors.logs[0]).toMatchObject({
    err: 'e100',
    route: '/pages/info',
    appVersionCode: '7',
    dbMigrationVersion: '',
  })
  expect(errors.logs.at(-1)?.err).toBe('e1')
})

it('knows which menus are open and which buttons a page has', () => {
  const store = useAppStore()
  store.setMenuPermission([
    { id: 1, code: 'visits', path: 'followvisit', isOpen: 1, status: 1 },
    { id: 2, code: 'closed', path: 'jktj', isOpen: 0, status: 1 },
    { id: 3, path: 'text', isOpen: '0' },
    { id: 10, parentId: '1', category: 2, path: 'handleEdit?a=1', sort: 3 },
    { id: 11, parentId: 'visits', category: '2', path: 'gotoCreat', isOpen: 0 },
    { id: 12, parentId: 1, category: 2, path: 'unheard-of', sort: 1 },
    { id: 13, parentId: 3, category: 2, path: 'handleDel' },
  ])
  expect(Object.fromEntries(store.menuPermission)).toMatchObject({
    followvisit: true,
    visits: true,
    jktj: false,
    closed: false,
    text: true,
  })
  const paths = (location?: 'toolbar' | 'table') =>
    store.getPageButtons('visits', location).map(({ path }) => path)
  expect(paths()).toEqual(['gotoCreat', 'unheard-of', 'handleEdit?a=1'])
  expect(paths('toolbar')).toEqual(['gotoCreat'])
  expect(paths('table')).toEqual(['unheard-of', 'handleEdit?a=1'])

  store.setMenuPermission([])
  expect([store.menuPermission.size, store.getPageButtons('visits').length]).toEqual([0, 0])
})
