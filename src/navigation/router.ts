/** Ways between pages. A list page that is still open is gone back to, so that lists don't pile up. */
import { errorText } from '@/common/errors'
import { type PageQuery, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { HOME_PAGE } from './registry'

const MAX_PAGE_STACK = 5

/** On top of the open pages, in place of the top one, or in place of all. */
export type OpeningMode = 'navigateTo' | 'redirectTo' | 'reLaunch'

const openers: Record<OpeningMode, (address: string, params?: PageQuery) => Promise<void>> = {
  navigateTo: (address, params) => platform.navigation.open(address, params),
  redirectTo: (address, params) => platform.navigation.replace(address, params),
  reLaunch: (address, params) => platform.navigation.relaunch(address, params),
}

/** Opens a list page. */
export async function toLevel1(
  address: string,
  mode: OpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  if (!address) return
  if (mode !== 'navigateTo') return openers[mode](address, params)

  const target = normalizePagePath(address)
  const routes = platform.navigation.pages().map(({ route }) => route)
  if (routes.at(-1) === target) return
  const open = routes.indexOf(target)
  if (open >= 0) return platform.navigation.back(routes.length - 1 - open)
  if (routes.length < MAX_PAGE_STACK) return openers.navigateTo(address, params)
  console.warn(`已打开 ${routes.length} 个页面，清空后再打开 ${target}`)
  return openers.reLaunch(address, params)
}

/** Opens a page above a list. */
export async function toLevel2(
  address: string,
  mode: OpeningMode = 'navigateTo',
  params?: PageQuery,
): Promise<void> {
  if (address) await openers[mode](address, params)
}

/** Lists load again when `needRefresh` is set, whether or not there was a page to go back to. */
export async function goBack({ needRefresh = false } = {}): Promise<void> {
  try {
    await platform.navigation.back()
  } catch (error) {
    console.warn('返回失败', errorText(error))
  }
  if (needRefresh) platform.events.emit('refresh', { refresh: true })
}

export const goHome = (): Promise<void> => openers.reLaunch(HOME_PAGE)
