/** Rules that apply to every page change, because they wrap the platform's navigation. */
import { errorText } from '@/common/errors'
import { type NavigationService, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'
import { recordKinds } from '@/records/kinds'
import { NOT_FOUND_PAGE } from './registry'

const NAV_STACK_HARD_LIMIT = 9

const { household } = recordKinds

/** Going back from the first page to the second reloads the second one, unless the first was opened with `keepsList`. */
const RELAUNCH_BACK_PAIRS: Readonly<Record<string, string>> = {
  [household.page]: household.list,
}

/** Replaces the top page if too many are open, because each open page stays in memory. */
const replacePageAboveLimit: MethodWrapper<NavigationService['open']> = async (open, address, params) => {
  const { navigation } = platform
  const pages = navigation.pages()
  const path = normalizePagePath(address)
  if (pages.length < NAV_STACK_HARD_LIMIT || !path || path === pages.at(-1)?.route)
    return open(address, params)
  console.warn(`已打开 ${pages.length} 个页面，${path} 将替换当前页面`)
  return navigation.replace(address, params)
}

const reopenListPageOnBack: MethodWrapper<NavigationService['back']> = async (back, delta = 1) => {
  const { navigation } = platform
  const [pageBelow, topPage] = navigation.pages().slice(-2)
  const listPageToReopen =
    delta === 1 && topPage && !topPage.query.keepsList && RELAUNCH_BACK_PAIRS[`/${topPage.route}`]
  return listPageToReopen && listPageToReopen === `/${pageBelow?.route}`
    ? navigation.relaunch(listPageToReopen)
    : back(delta)
}

/** Shows the error page for an unknown address. Other errors are passed on to the caller. */
const showNotFoundPage: MethodWrapper<NavigationService['open']> = async (open, address, params) => {
  try {
    await open(address, params)
  } catch (error) {
    const errMsg = errorText(error)
    if (!errMsg.includes('is not found') || `/${normalizePagePath(address)}` === NOT_FOUND_PAGE) throw error
    await platform.navigation.open(NOT_FOUND_PAGE, { errMsg })
  }
}

/** Returns false if the rule is already installed. The next two functions do the same. */
export const installNavigateToHardCap = (): boolean =>
  wrapMethod(platform.navigation, 'open', replacePageAboveLimit) !== undefined

export const installRelaunchBack = (): boolean =>
  wrapMethod(platform.navigation, 'back', reopenListPageOnBack) !== undefined

export const initInterceptor = (): boolean =>
  wrapMethod(platform.navigation, 'open', showNotFoundPage) !== undefined
