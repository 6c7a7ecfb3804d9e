/** Navigates from the header: to a list, to another record of the resident, home, or back. */
import { computed, onScopeDispose } from 'vue'
import { errorText } from '@/common/errors'
import { getOpenRecord, type OpenRecord, returnToPage } from '@/navigation/open-record'
import { HOME_PAGE } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel1 } from '@/navigation/shortcuts'
import { confirmLeaving, hasUnsavedPages } from '@/navigation/unsaved-changes'
import { type OpenPage, platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { getDefaultDetailMenu } from '../menus'
import { showBlockingToast } from './blocking-toast'
import { beginNavClickLog, type TrackedClick } from './click-log'
import { useRecordSwitch } from './use-record-switch'

/** How long the header ignores further clicks. */
const MENU_CLICK_LOCK_MS = 800
const BACK_CLICK_LOCK_MS = 400

const kinds: readonly RecordKind[] = Object.values(recordKinds)
/** Visit pages that are shown as tabs. They share one menu entry. */
const tabPagePaths = kinds.flatMap(({ tab, page }) => (tab ? [page] : []))

const isListPage = ({ route }: OpenPage) => kinds.some(({ list }) => list === `/${route}`)
const getListPath = (record?: OpenRecord) =>
  kinds.find(({ page }) => page === `/${record?.page.route}`)?.list ?? HOME_PAGE

const opensPage = ({ url, url1 = url }: MenuEntry, page: string) =>
  url1 === page || (tabPagePaths.includes(url1) && tabPagePaths.includes(page))

export function useHeaderNavigation() {
  const appStore = useAppStore()
  let latestClick: TrackedClick | undefined
  let isNavigating = false
  let unlockTimer: ReturnType<typeof setTimeout> | undefined
  const { pendingEntry, switchRecord: switchToMenuEntry } = useRecordSwitch((click) => click !== latestClick)

  const currentOpenRecord = computed(getOpenRecord)
  const isDetailMenu = computed(() => currentOpenRecord.value !== undefined)

  const detailMenus = computed<readonly MenuEntry[]>(() => {
    const pageList = navigationState.navMenuList.find(
      ({ id }) => id === currentOpenRecord.value?.moduleId,
    )?.pageList
    if (pageList?.length) return pageList
    return appStore.moudleMenu.length ? appStore.moudleMenu : getDefaultDetailMenu()
  })

  /** Records without a menu entry keep the entry of the page from which they were opened. */
  const activeMenuType = computed(
    () =>
      detailMenus.value.find((entry) => opensPage(entry, `/${currentOpenRecord.value?.page.route}`))?.type ??
      appStore.pageActive,
  )

  /** Returns undefined if the click follows too soon after the last one. */
  function acceptClick(source: 'menu' | 'back', lockMs: number, entry?: MenuEntry): TrackedClick | undefined {
    const click = beginNavClickLog(source, entry, isNavigating)
    if (isNavigating) {
      click.settle('debounced')
      return undefined
    }
    isNavigating = true
    latestClick = click
    unlockTimer = setTimeout(() => {
      isNavigating = false
      click.expire(lockMs)
    }, lockMs)
    return click
  }

  /** Asks about unsaved changes in the pages that the click would close. */
  function confirmNavigation(click: TrackedClick, closingPageCount?: number): Promise<boolean> {
    if (hasUnsavedPages(closingPageCount)) click.settle('confirm-popup')
    return confirmLeaving(closingPageCount)
  }

  /** Returns to the topmost open list, even if the record was opened from another record. */
  async function gotoBack(): Promise<void> {
    const click = acceptClick('back', BACK_CLICK_LOCK_MS)
    if (!click) return
    try {
      const pages = platform.navigation.pages()
      const listPage = pages.findLast(isListPage)
      if (!(await confirmNavigation(click, listPage && pages.length - 1 - pages.indexOf(listPage)))) return
      if (listPage) await returnToPage(listPage)
      else {
        // A record that was opened from the home page has no module menu yet.
        if (!appStore.moudleMenu.length) appStore.setActiveMenuList(detailMenus.value)
        await $goLevel1(getListPath(currentOpenRecord.value))
      }
      platform.events.emit('refresh', { refresh: true })
      click.settle('back')
    } catch (error) {
      console.error('返回失败', error)
      click.settle('back-error', { message: errorText(error) })
    }
  }

  async function gotoPage(target: MenuEntry | 'home'): Promise<void> {
    const click = acceptClick('menu', MENU_CLICK_LOCK_MS, target === 'home' ? undefined : target)
    if (click) await navigate(target, click)
  }

  async function navigate(target: MenuEntry | 'home', click: TrackedClick): Promise<void> {
    try {
      // Entries without a `routeKey` open their own page, even from a record.
      if (target !== 'home' && target.routeKey && currentOpenRecord.value)
        return await switchToMenuEntry(currentOpenRecord.value, target, click)
      if (!(await confirmNavigation(click))) return
      if (target === 'home') {
        appStore.clearActiveMenuList()
        appStore.setPageActive('0')
      }
      await $goLevel1(target === 'home' ? HOME_PAGE : target.url)
      click.settle('navigated', { via: target === 'home' ? 'level1-home' : 'level1-menu' })
    } catch (error) {
      console.error('菜单跳转失败', error)
      click.settle('error', { message: errorText(error) })
      showBlockingToast('跳转出错了')
    }
  }

  onScopeDispose(() => clearTimeout(unlockTimer))

  return { isDetailMenu, detailMenus, activeMenuType, pendingEntry, gotoPage, gotoBack }
}
