/*
 * Checks that the header's resident, title and module, and the selected menu entry, follow the
 * page on top after every kind of move. The shortcuts change the page stack first and then record
 * what is shown, so most tests move and then read `getOpenRecord` or the app store. Each test
 * starts with a new platform and store and with one list page open.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { detailBackPressHadle } from './detail-back'
import { getOpenRecord, setShownResident } from './open-record'
import { registerPages, SETTINGS_PAGE } from './registry'
import { navigationState } from './shared-state'
import { $goBack, $goLevel1, $goLevel2, $goto } from './shortcuts'

const LIST_PAGE = '/pages/list'
const VISIT_LIST_PAGE = '/pages/list/visits'
const ARCHIVE_PAGE = '/pages/archive'
const FAMILY_PAGE = '/pages/family'

const menu: MenuEntry[] = [
  { name: '档案列表', type: '1', url: LIST_PAGE, url1: ARCHIVE_PAGE },
  { name: '随访列表', type: '2', url: VISIT_LIST_PAGE, url1: '/pages/visit' },
]
const page = { title: '', load: () => Promise.reject(new Error('not opened here')) }

// The archive page has no module, so its menu depends on where the doctor came from. The settings
// page has `keepsMenu`, so the record below it stays the open one.
registerPages([
  { ...page, path: LIST_PAGE },
  { ...page, path: SETTINGS_PAGE, keepsMenu: true },
  { ...page, path: ARCHIVE_PAGE, detailTitle: '个人档案' },
  { ...page, path: FAMILY_PAGE, detailTitle: '家庭档案', module: '/householdsign' },
  { ...page, path: '/pages/visit', detailTitle: '高血压随访', module: '/followvisit' },
])

let feedback: ReturnType<typeof installTestPlatform>['feedback']

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  useAppStore().setActiveMenuList(menu)
  // `$goto` searches this list, while `$goLevel1` searches the menu in the app store, so both are
  // filled.
  navigationState.navMenuList = [{ id: '/followvisit', name: '随访', index: 0, pageList: menu }]
  await platform.navigation.open(LIST_PAGE)
})

const getTopPage = () => platform.navigation.pages().at(-1)!
/**
 * Undefined means that there is no open record. A record without a resident would give an empty ID
 * number instead.
 */
const getHeaderTexts = () => {
  const { certNum, detailTitle } = getOpenRecord() ?? {}
  return certNum === undefined ? undefined : [certNum, detailTitle]
}

it('shows the resident of the top page, even if the same page is open for two residents', async () => {
  // The `&type=add` inside the JSON text must not be taken for the page's own `type`, which would
  // turn the title's prefix into "新建".
  await $goLevel2(`${ARCHIVE_PAGE}?type=edit&item={"a":"&type=add"}`, 'A')
  expect(getHeaderTexts()).toEqual(['A', '编辑个人档案详情'])
  await $goLevel2(ARCHIVE_PAGE, 'B', 'navigateTo', { type: 'create' })
  expect(getHeaderTexts()).toEqual(['B', '新建个人档案详情'])
  await platform.navigation.open(SETTINGS_PAGE)
  expect(getHeaderTexts()).toEqual(['B', '新建个人档案详情'])
  // Closes the settings and B's page. A's record was stored under the key of its own page, so it
  // shows again.
  await platform.navigation.back(2)
  expect(getHeaderTexts()).toEqual(['A', '编辑个人档案详情'])
  await $goBack()
  expect(getHeaderTexts()).toBeUndefined()
})

it('shows the resident that a page reports, not the one for whom it was opened', async () => {
  const { open } = platform.navigation
  platform.navigation.open = async (address, params) => {
    await open(address, params)
    // Reports B while `$goLevel2` is still waiting for the page to open. A is recorded only
    // afterwards and must not overwrite B. No `type` is reported, so the title takes "create" from
    // the query.
    setShownResident(getTopPage(), { certNumId: 'B' })
  }
  await $goLevel2('/pages/visit', 'A', 'navigateTo', { type: 'create' })
  expect(getHeaderTexts()).toEqual(['B', '新建高血压随访'])
  setShownResident(getTopPage(), { certNumId: 'C', type: 'edit' })
  expect(getHeaderTexts()).toEqual(['C', '编辑高血压随访'])
})

it('keeps showing the open record if the next one fails to open', async () => {
  await $goLevel2('/pages/visit', 'A')
  platform.navigation.replace = () => Promise.reject(new Error('no network'))
  // The error leaves `$goLevel2` before it records B, so A's entry stays as it was.
  await expect($goLevel2('/pages/visit', 'B', 'redirectTo')).rejects.toThrow('no network')
  expect(getHeaderTexts()).toEqual(['A', '高血压随访'])
})

it('keeps the menu of the previous module on a page without a module', async () => {
  await $goLevel2(ARCHIVE_PAGE, 'A')
  // No record was open before this one, so there was no module to pass on and the default applies.
  expect(getOpenRecord()?.moduleId).toBe('/followvisit')
  await $goLevel2(FAMILY_PAGE, 'A')
  await $goLevel2(ARCHIVE_PAGE, 'B')
  // The family page has a module of its own, and `$goLevel2` reads it before opening the archive
  // page on top.
  expect(getOpenRecord()?.moduleId).toBe('/householdsign')
})

it('shows no resident after a list is opened', async () => {
  await $goLevel2(ARCHIVE_PAGE, 'A')
  // The default mode is `reLaunch`, which closes A's page. The menu entry is found although the
  // address has a query.
  await $goLevel1(`${VISIT_LIST_PAGE}?a=1`)
  expect([getHeaderTexts(), useAppStore().pageActive]).toEqual([undefined, '2'])
  expect(platform.navigation.pages()).toHaveLength(1)
})

it('opens a page with the menu of its module, and reports a missing menu', async () => {
  useAppStore().clearActiveMenuList()
  // The first call fails on the module and the second on the entry's type. Both return before a
  // page opens or the menu changes, and the message is expected once.
  await $goto({ id: '/jktj', type: '1' })
  await $goto({ id: '/followvisit', type: '9' })
  expect(feedback.toasts).toEqual(['没有找到这个菜单'])
  expect(useAppStore().moudleMenu).toEqual([])

  // The "&" in the name must arrive unchanged in the query of the opened page.
  const params = { type: 'nav', data: { name: 'A&B' } }
  await $goto({ id: '/followvisit', type: '2' }, params)
  expect(useAppStore()).toMatchObject({ moudleMenu: menu, pageActive: '2' })
  expect(platform.navigation.pages()).toMatchObject([{ route: VISIT_LIST_PAGE.slice(1), query: params }])
})

it('closes a popup with the first press of the back key, and goes back with the next', async () => {
  const onRefresh = vi.fn()
  platform.events.on('refresh', onRefresh)
  // With only the list open there is no page to go back to, so the key isn't handled.
  expect(detailBackPressHadle('backbutton')).toBe(false)

  await $goLevel2(ARCHIVE_PAGE, 'A')
  const getStackDepth = () => platform.navigation.pages().length
  expect(detailBackPressHadle('navigateBack')).toBe(false)
  expect(detailBackPressHadle('backbutton', () => true)).toBe(true)
  expect(getStackDepth()).toBe(2)
  expect(detailBackPressHadle('backbutton', () => false)).toBe(true)
  // The handler returns true without waiting for the move, so the test waits for the refresh
  // event, which `goBack` sends after going back.
  await vi.waitFor(() => expect(onRefresh).toHaveBeenCalledWith({ refresh: true }))
  expect(getStackDepth()).toBe(1)
})
