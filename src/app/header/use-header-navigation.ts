/** What the entries of the header do: to a list, to another of the resident's records, home, or back. */
import { computed, onScopeDispose } from 'vue'
import { errorText } from '@/common/errors'
import { detailOfTopPage } from '@/navigation/detail-pages'
import { findPage, HOME } from '@/navigation/registry'
import { type ExitRequest, navigationState } from '@/navigation/shared-state'
import { $goBack, $goLevel1 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { defaultDetailMenu } from '../menus'
import { beginNavClickLog, getCurrentPagePath, type TrackedClick } from './click-log'
import { tell } from './tell'
import { useRecordSwitch } from './use-record-switch'

const MENU_LOCK_MS = 800
const BACK_LOCK_MS = 400

export function useHeaderNavigation() {
  const app = useAppStore()
  let latest: TrackedClick | undefined
  let isNavigating = false
  let unlockTimer: ReturnType<typeof setTimeout> | undefined
  const { openRecord, switchRecord } = useRecordSwitch((click) => click !== latest)

  const detailMenus = computed<readonly MenuEntry[]>(() => {
    const moduleId = detailOfTopPage()?.moduleId ?? findPage(getCurrentPagePath())?.module ?? '/followvisit'
    const pageList = navigationState.navMenuList.find(({ id }) => id === moduleId)?.pageList
    if (pageList?.length) return pageList
    return app.moudleMenu.length ? app.moudleMenu : defaultDetailMenu()
  })

  const activeMenuType = computed(() => {
    const path = getCurrentPagePath()
    const open = detailMenus.value.find(({ url1 }) => url1 === path)
    return open?.type ?? (app.certNum ? app.pageActive1 : app.pageActive)
  })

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

  /** True when a page that would close asks about its changes first and sees to the exit itself. */
  function isExitTaken(click: TrackedClick, request: ExitRequest): boolean {
    const guard = navigationState.unsavedChangesExitGuardPage
    const staysOpen = request.kind === 'navbar-back' && guard?.key !== platform.navigation.pages().at(-1)?.key
    const taken = !staysOpen && guard?.interceptUnsavedChangesExit(request) === true
    if (taken) click.settle('confirm-popup')
    return taken
  }

  async function gotoBack(): Promise<void> {
    const click = begin('back', BACK_LOCK_MS)
    if (!click) return
    const goBack = () => $goBack({ refresh: true })
    try {
      if (isExitTaken(click, { kind: 'navbar-back', exit: goBack })) return
      await goBack()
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

  /** Runs a second time, without asking again, once the doctor has saved or dropped the changes. */
  async function follow(target: MenuEntry | 'home', click: TrackedClick, mayAsk = true): Promise<void> {
    const activeBefore = app.pageActive
    try {
      const kind = target === 'home' ? 'navbar-home' : 'navbar-menu'
      if (mayAsk && isExitTaken(click, { kind, exit: () => follow(target, click, false) })) return
      if (target === 'home') await goHome(click)
      else if (app.certNum) await switchRecord(target, click, mayAsk)
      else if (app.isDetailMenu) await openRecord(target, click)
      else {
        await $goLevel1(target.url, 'reLaunch')
        click.settle('navigated', { via: 'level1-menu' })
      }
    } catch (error) {
      console.error('菜单跳转失败', error)
      click.settle('error', { message: errorText(error) })
      tell('跳转出错了')
      app.setPageActive(activeBefore)
    }
  }

  async function goHome(click: TrackedClick): Promise<void> {
    app.clearActiveMenuList()
    app.setPageActive('0')
    await $goLevel1(HOME)
    click.settle('navigated', { via: 'level1-home' })
  }

  onScopeDispose(() => clearTimeout(unlockTimer))

  return { detailMenus, activeMenuType, gotoPage, gotoBack }
}
