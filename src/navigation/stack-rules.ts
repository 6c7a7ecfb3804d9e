/** Rules that hold for every move between pages, whoever asks for it. */
import { errorText } from '@/common/errors'
import { type NavigationService, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { MISSING } from './registry'

const NAV_STACK_HARD_LIMIT = 9

/** Going back from the first page to the second builds the second anew, unless the first was opened for one errand. */
const RELAUNCH_BACK_PAIRS: Readonly<Record<string, string>> = {
  '/pages/demo/fang/familyInfo': '/pages/demo/fang/familyList',
}

const installed = new WeakMap<NavigationService, Set<string>>()

function isFirstInstall(rule: string): boolean {
  const rules = installed.get(platform.navigation) ?? new Set()
  installed.set(platform.navigation, rules)
  return !rules.has(rule) && !!rules.add(rule)
}

/** Every open page stays in memory: once there are many, a further one takes the place of the top one. */
export function installNavigateToHardCap(): boolean {
  if (!isFirstInstall('cap')) return false
  const { navigation } = platform
  const { open } = navigation
  navigation.open = async (address, params) => {
    const pages = navigation.pages()
    const path = normalizePagePath(address)
    if (pages.length < NAV_STACK_HARD_LIMIT || !path || path === pages.at(-1)?.route) {
      return open(address, params)
    }
    console.warn(`已打开 ${pages.length} 个页面，${path} 将替换当前页面`)
    return navigation.replace(address, params)
  }
  return true
}

export function installRelaunchBack(): boolean {
  if (!isFirstInstall('back')) return false
  const { navigation } = platform
  const { back } = navigation
  navigation.back = async (delta = 1) => {
    const [below, top] = navigation.pages().slice(-2)
    const target = delta === 1 && top && !top.query.keepsList && RELAUNCH_BACK_PAIRS[`/${top.route}`]
    return target && target === `/${below?.route}` ? navigation.relaunch(target) : back(delta)
  }
  return true
}

/** An address that no page has ends on a page that says so. Other failures are for the caller. */
export function initInterceptor(): void {
  if (!isFirstInstall('missing')) return
  const { navigation } = platform
  const { open } = navigation
  navigation.open = async (address, params) => {
    try {
      await open(address, params)
    } catch (error) {
      const errMsg = errorText(error)
      if (!errMsg.includes('is not found') || `/${normalizePagePath(address)}` === MISSING) throw error
      await navigation.open(MISSING, { errMsg })
    }
  }
}
