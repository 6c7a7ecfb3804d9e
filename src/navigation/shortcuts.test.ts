import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { detailBackPressHadle } from './detail-back'
import { detailOfTopPage } from './detail-pages'
import { registerPages } from './registry'
import { navigationState } from './shared-state'
import { $goBack, $goLevel1, $goLevel2, $goto } from './shortcuts'

const LIST = '/pages/list'
const VISITS = '/pages/list/visits'
const ARCHIVE = '/pages/archive'
const FAMILY = '/pages/family'

const menu: MenuEntry[] = [
  { name: '档案列表', type: '1', url: LIST, url1: ARCHIVE },
  { name: '随访列表', type: '2', url: VISITS, url1: '/pages/visit' },
]
const page = { title: '', load: () => Promise.reject(new Error('not opened here')) }

registerPages([
  { ...page, path: LIST },
  { ...page, path: ARCHIVE, detailTitle: '个人档案' },
  { ...page, path: FAMILY, detailTitle: '家庭档案', module: '/householdsign' },
  { ...page, path: '/pages/visit', detailTitle: '高血压随访', module: '/followvisit' },
])

let feedback: ReturnType<typeof installTestPlatform>['feedback']

beforeEach(async () => {
  feedback = installTestPlatform().feedback
  setActivePinia(createPinia())
  useAppStore().setActiveMenuList(menu)
  navigationState.navMenuList = [{ id: '/followvisit', name: '随访', index: 0, pageList: menu }]
  navigationState.unsavedChangesExitGuardPage = undefined
  await platform.navigation.open(LIST)
})

const header = () => {
  const { isDetailMenu, certNum, detailTitle, pageActive, pageActive1 } = useAppStore()
  return { isDetailMenu, certNum, detailTitle, pageActive, pageActive1 }
}

it('shows the resident whose record is on top, also when two have the same page open', async () => {
  await $goLevel2(`${ARCHIVE}?type=edit&item={"a":"&type=add"}`, 'A')
  expect(header()).toMatchObject({
    isDetailMenu: true,
    certNum: 'A',
    detailTitle: '编辑个人档案详情',
    pageActive1: '1',
  })
  await $goLevel2(ARCHIVE, 'B', 'navigateTo', { type: 'create' })
  expect(header()).toMatchObject({ certNum: 'B', detailTitle: '新建个人档案详情' })
  await $goBack()
  expect(header()).toMatchObject({ isDetailMenu: true, certNum: 'A', detailTitle: '编辑个人档案详情' })
  await $goBack()
  expect(header()).toMatchObject({ isDetailMenu: false, certNum: '', detailTitle: '' })
})

it('stays with the open record when the next one fails to open', async () => {
  await $goLevel2('/pages/visit', 'A')
  platform.navigation.replace = () => Promise.reject(new Error('no network'))
  await expect($goLevel2('/pages/visit', 'B', 'redirectTo')).rejects.toThrow('no network')
  expect(header()).toMatchObject({ certNum: 'A', detailTitle: '高血压随访' })
})

it('keeps the module that the doctor came from on a page that belongs to none', async () => {
  await $goLevel2(ARCHIVE, 'A')
  expect(detailOfTopPage()?.moduleId).toBe('/followvisit')
  await $goLevel2(FAMILY, 'A')
  await $goLevel2(ARCHIVE, 'B')
  expect(detailOfTopPage()?.moduleId).toBe('/householdsign')
})

it('leaves the resident for a list', async () => {
  await $goLevel2(ARCHIVE, 'A')
  await $goLevel1(`${VISITS}?a=1`)
  expect(header()).toMatchObject({ isDetailMenu: false, certNum: '', pageActive: '2' })
  expect(platform.navigation.pages()).toHaveLength(1)
})

it('opens a page of a module with its menu, and says when there is none', async () => {
  useAppStore().clearActiveMenuList()
  await $goto({ id: '/jktj', type: '1' })
  await $goto({ id: '/followvisit', type: '9' })
  expect(feedback.toasts).toEqual(['没有找到这个菜单'])
  expect(useAppStore().moudleMenu).toEqual([])

  const params = { type: 'nav', data: { name: 'A&B' } }
  await $goto({ id: '/followvisit', type: '2' }, params)
  expect(useAppStore()).toMatchObject({ moudleMenu: menu, pageActive: '2' })
  expect(platform.navigation.pages()).toMatchObject([{ route: VISITS.slice(1), query: params }])
})

it('closes a popup, asks about unsaved changes, then goes back, one thing a press', async () => {
  const refresh = vi.fn()
  platform.events.on('refresh', refresh)
  expect(detailBackPressHadle('backbutton')).toBe(false)

  await $goLevel2(ARCHIVE, 'A')
  const depth = () => platform.navigation.pages().length
  expect(detailBackPressHadle('navigateBack')).toBe(false)
  expect(detailBackPressHadle('backbutton', () => true)).toBe(true)
  expect(depth()).toBe(2)

  const ask = vi.fn(() => true)
  const { key } = platform.navigation.pages().at(-1)!
  navigationState.unsavedChangesExitGuardPage = { key, interceptUnsavedChangesExit: ask }
  expect(detailBackPressHadle('backbutton', () => false)).toBe(true)
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ kind: 'system-back' }))
  expect(depth()).toBe(2)

  // A guard that a page below has left behind is not asked.
  navigationState.unsavedChangesExitGuardPage = { key: key - 1, interceptUnsavedChangesExit: ask }
  expect(detailBackPressHadle('backbutton')).toBe(true)
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledWith({ refresh: true }))
  expect(depth()).toBe(1)
  expect(header().isDetailMenu).toBe(false)
})
