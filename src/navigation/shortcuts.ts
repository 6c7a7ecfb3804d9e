/** Opens pages, and updates the menu and the header's resident accordingly. */
import { $toast } from '@/common/toast'
import { type PageQuery, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { useAppStore } from '@/store/app'
import { getOpenRecord, setInitialShownRecord } from './open-record'
import { goBack, type PageOpeningMode, toLevel1, toLevel2 } from './router'
import { navigationState } from './shared-state'

/** Returns false if the doctor has stayed on another page, or if the page doesn't exist. */
const isTopPageUrl = (url: string) => platform.navigation.pages().at(-1)?.route === normalizePagePath(url)

/** Opens a list page and selects its menu entry. */
export async function $goLevel1(
  url: string,
  mode: PageOpeningMode = 'reLaunch',
  params?: PageQuery,
): Promise<void> {
  await toLevel1(url, mode, params)
  const appStore = useAppStore()
  const menuEntry = appStore.moudleMenu.findLast(
    (item) => normalizePagePath(item.url) === normalizePagePath(url),
  )
  if (menuEntry && isTopPageUrl(url)) appStore.setPageActive(menuEntry.type)
}

/** Opens a page with a record of the resident with this ID number. */
export async function $goLevel2(
  url: string,
  certNumId = '',
  mode: PageOpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  const moduleId = getOpenRecord()?.moduleId
  const previousPage = platform.navigation.pages().at(-1)
  await toLevel2(url, mode, params)
  const openedPage = platform.navigation.pages().at(-1)
  if (openedPage && openedPage.key !== previousPage?.key && isTopPageUrl(url))
    setInitialShownRecord(openedPage, { certNum: certNumId, moduleId })
}

/** Opens a list page of one of the home page's modules, and shows the module's menu. */
export async function $goto(
  menu: { id: string; type: string },
  params?: PageQuery,
  toType: PageOpeningMode = 'reLaunch',
): Promise<void> {
  const pageList = navigationState.navMenuList.find(({ id }) => id === menu.id)?.pageList
  const menuEntry = pageList?.findLast(({ type }) => type === menu.type)
  if (!pageList || !menuEntry) return $toast('没有找到这个菜单')
  await toLevel1(menuEntry.url, toType, params)
  if (!isTopPageUrl(menuEntry.url)) return
  const appStore = useAppStore()
  appStore.setActiveMenuList(pageList)
  appStore.setPageActive(menuEntry.type)
}

export const $goBack = ({ refresh = false } = {}): Promise<void> => goBack({ needRefresh: refresh })
