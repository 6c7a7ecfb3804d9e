/** What the entries of the header do: to a list, to another of the resident's records, home, or back. */
import { computed, onScopeDispose } from 'vue'
import { errorText } from '@/common/errors'
import { getOpenRecord, type OpenRecord, returnToPage } from '@/navigation/open-record'
import { HOME_PAGE } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel1 } from '@/navigation/shortcuts'
import { confirmLeaving, hasUnsavedChanges } from '@/navigation/unsaved-changes'
import { type OpenPage, platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { getDefaultDetailMenu } from '../menus'
import { beginNavClickLog, type TrackedClick } from './click-log'
import { showBlockingToast } from './tell'
import { useRecordSwitch } from './use-record-switch'

const MENU_LOCK_MS = 800
const BACK_LOCK_MS = 400

const kinds: readonly RecordKind[] = Object.values(recordKinds)
/** Those with tabs between them share one entry of the menu. */
const tabPages = kinds.flatMap(({ tab, page }) => (tab ? [page] : []))

const isList = ({ route }: OpenPage) => kinds.some(({ list }) => list === `/${route}`)
const listOf = (record?: OpenRecord) =>
  kinds.find(({ page }) => page === `/${record?.page.route}`)?.list ?? HOME_PAGE

const leadsTo = ({ url, url1 = url }: MenuEntry, page: string) =>
  url1 === page || (tabPages.includes(url1) && tabPages.includes(page))

export function useHeaderNavigation() {
  const app = useAppStore()
  let latest: TrackedClick | undefined
  let isNavigating = false
  let unlockTimer: ReturnType<typeof setTimeout> | undefined
  const { sought, switchRecord } = useRecordSwitch((click) => click !== latest)

  const record = computed(getOpenRecord)
  const isDetailMenu = computed(() => record.value !== undefined)

  const detailMenus = computed<readonly MenuEntry[]>(() => {
    const pageList = navigationState.navMenuList.find(({ id }) => id === record.value?.moduleId)?.pageList
    if (pageList?.length) return pageList
    return app.moudleMenu.length ? app.moudleMenu : getDefaultDetailMenu()
  })

  /** A record without an entry of its own belongs to that of the page it was opened from. */
  const activeMenuType = computed(
    () =>
      detailMenus.value.find((entry) => leadsTo(entry, `/${record.value?.page.route}`))?.type ??
      app.pageActive,
  )

  /** One click at a time; taps that follow too soon are only noted. */
  function begin(source: 'menu' | 'back', lockMs: number, entry?: MenuEntry): TrackedClick | undefined {
    const click = beginNavClickLog(source, entry, isNavigating)
    if (isNavigating) {
      click.settle('debounced')
      return undefined
    }
    isNavigating = true
    latest = click
    unlockTimer = setTimeout(() => {
      isNavigating = false
      click.expire(lockMs)
    }, lockMs)
    return click
  }

  /** Asks about the unsaved changes of the pages that the click would close. */
  function mayFollow(click: TrackedClick, closing?: number): Promise<boolean> {
    if (hasUnsavedChanges(closing)) click.settle('confirm-popup')
    return confirmLeaving(closing)
  }

  /** A record may have been opened from another one, which isn't where the doctor wants to go. */
  async function gotoBack(): Promise<void> {
    const click = begin('back', BACK_LOCK_MS)
    if (!click) return
    try {
      const pages = platform.navigation.pages()
      const list = pages.findLast(isList)
      if (!(await mayFollow(click, list && pages.length - 1 - pages.indexOf(list)))) return
      if (list) await returnToPage(list)
      else {
        // A record that was left unsaved is opened from the home page, which has no module's menu.
        if (!app.moudleMenu.length) app.setActiveMenuList(detailMenus.value)
        await $goLevel1(listOf(record.value))
      }
      platform.events.emit('refresh', { refresh: true })
      click.settle('back')
    } catch (error) {
      console.error('返回失败', error)
      click.settle('back-error', { message: errorText(error) })
    }
  }

  async function gotoPage(target: MenuEntry | 'home'): Promise<void> {
    const click = begin('menu', MENU_LOCK_MS, target === 'home' ? undefined : target)
    if (click) await follow(target, click)
  }

  async function follow(target: MenuEntry | 'home', click: TrackedClick): Promise<void> {
    try {
      // Modules without a way between a resident's records lead to their pages from a record, too.
      if (target !== 'home' && target.routeKey && record.value)
        return await switchRecord(record.value, target, click)
      if (!(await mayFollow(click))) return
      if (target === 'home') {
        app.clearActiveMenuList()
        app.setPageActive('0')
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

  return { isDetailMenu, detailMenus, activeMenuType, sought, gotoPage, gotoBack }
}
