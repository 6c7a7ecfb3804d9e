/** How pages lead to other pages: the move itself, and what the header shows after it. */
import { $toast } from '@/common/toast'
import type { PageQuery } from '@/platform'
import { normalizePagePath, parseAddress } from '@/platform/address'
import { useAppStore } from '@/store/app'
import {
  type DetailPage,
  detailOfTopPage,
  rememberDetailPage,
  restoreDetailMenuIfOnDetailPage,
  showDetailMenu,
} from './detail-pages'
import { getDetailTitle } from './detail-title'
import { findPage } from './registry'
import { goBack, type OpeningMode, toLevel1, toLevel2 } from './router'
import { navigationState } from './shared-state'

const DEFAULT_MODULE = '/followvisit'

/** Opens a list page and leaves the resident. */
export async function $goLevel1(
  url: string,
  type: OpeningMode = 'reLaunch',
  params?: PageQuery,
): Promise<void> {
  const app = useAppStore()
  app.detailMenu({ show: false })
  const path = normalizePagePath(url)
  const entry = app.moudleMenu.findLast((item) => normalizePagePath(item.url) === path)
  if (entry) app.setPageActive(entry.type)
  await toLevel1(url, type, params)
}

/** Opens a record page of the resident with this ID number. */
export async function $goLevel2(
  url: string,
  certNumId = '',
  type: OpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  const { type: recordKind } = { ...parseAddress(url).query, ...params }
  const detail: DetailPage = {
    certNum: certNumId,
    detailTitle: getDetailTitle(url, { type: String(recordKind ?? '') }),
    moduleId: findPage(url)?.module ?? detailOfTopPage()?.moduleId ?? DEFAULT_MODULE,
  }
  showDetailMenu(url, detail)
  try {
    await toLevel2(url, type, params)
  } catch (error) {
    restoreDetailMenuIfOnDetailPage()
    throw error
  }
  rememberDetailPage(url, detail)
  // Once more, because the page that was left may have cleared the menu.
  showDetailMenu(url, detail)
}

/** Opens a list page of one of the home page's modules, with that module's menu. */
export async function $goto(
  menu: { id: string; type: string },
  params?: PageQuery,
  toType: OpeningMode = 'reLaunch',
): Promise<void> {
  const pageList = navigationState.navMenuList.find(({ id }) => id === menu.id)?.pageList
  const entry = pageList?.findLast(({ type }) => type === menu.type)
  if (!pageList || !entry) return $toast('没有找到这个菜单')
  const app = useAppStore()
  app.setActiveMenuList(pageList)
  app.detailMenu({ show: false })
  app.setPageActive(entry.type)
  await toLevel1(entry.url, toType, params)
}

export async function $goBack({ refresh = false } = {}): Promise<void> {
  await goBack({ needRefresh: refresh })
  restoreDetailMenuIfOnDetailPage()
}
