/** Moves between pages. Goes back to a list page that is still open, so that lists don't pile up. */
import { errorText } from '@/common/errors'
import { type PageQuery, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { HOME_PAGE } from './registry'

const MAX_PAGE_STACK = 5

/** Opens a page on top of the others, instead of the top one, or instead of all. */
export type PageOpeningMode = 'navigateTo' | 'redirectTo' | 'reLaunch'

const openPageByMode: Record<PageOpeningMode, (address: string, params?: PageQuery) => Promise<void>> = {
  navigateTo: (address, params) => platform.navigation.open(address, params),
  redirectTo: (address, params) => platform.navigation.replace(address, params),
  reLaunch: (address, params) => platform.navigation.relaunch(address, params),
}

/** Opens a list page, or goes back to it if it is still open. */
export async function toLevel1(
  address: string,
  mode: PageOpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  if (!address) return
  if (mode !== 'navigateTo') return openPageByMode[mode](address, params)

  const targetRoute = normalizePagePath(address)
  const routes = platform.navigation.pages().map(({ route }) => route)
  if (routes.at(-1) === targetRoute) return
  const openPageIndex = routes.indexOf(targetRoute)
  if (openPageIndex >= 0) return platform.navigation.back(routes.length - 1 - openPageIndex)
  if (routes.length < MAX_PAGE_STACK) return openPageByMode.navigateTo(address, params)
  console.warn(`已打开 ${routes.length} 个页面，清空后再打开 ${targetRoute}`)
  return openPageByMode.reLaunch(address, params)
}

/** Opens any other page, by default on top of the current one. */
export async function toLevel2(
  address: string,
  mode: PageOpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  if (address) await openPageByMode[mode](address, params)
}

/** Goes back one page. `needRefresh` reloads the lists, even if there was no page to go back to. */
export async function goBack({ needRefresh = false } = {}): Promise<void> {
  try {
    await platform.navigation.back()
  } catch (error) {
    console.warn('返回失败', errorText(error))
  }
  if (needRefresh) platform.events.emit('refresh', { refresh: true })
}

export const goHome = (): Promise<void> => openPageByMode.reLaunch(HOME_PAGE)
