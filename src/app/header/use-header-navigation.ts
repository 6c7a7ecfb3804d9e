/** What the entries of the header do: to a list, to another of the resident's records, home, or back. */
import { computed, onBeforeUnmount } from 'vue'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import { fileLogger } from '@/logging/file-logger'
import { detailOfTopPage } from '@/navigation/detail-pages'
import type { MenuEntry } from '@/navigation/menu'
import { findPage, HOME } from '@/navigation/registry'
import { type ExitRequest, navigationState } from '@/navigation/shared-state'
import { $goBack, $goLevel1, $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { askSwitchMenu } from '@/widgets/choices'
import { DETAIL_ROUTES } from '../detail-routes'
import { resolveInTime } from '../detail-routes/precheck'
import type { DetailTarget } from '../detail-routes/types'
import { defaultDetailMenu } from '../menus'
import { beginNavClickLog, getCurrentPagePath, type TrackedClick } from './click-log'

const MENU_LOCK_MS = 800
const BACK_LOCK_MS = 400
const SAVE_WAIT_MS = 8_000

const tell = (text: string) => platform.feedback.toast({ text, duration: 1500, mask: true })

export function useHeaderNavigation() {
  const app = useAppStore()
  let click: TrackedClick | undefined
  let isNavigating = false
  let unlockTimer: ReturnType<typeof setTimeout> | undefined
  /** Set while a click runs again after the doctor chose to drop the changes. */
  let isReplay = false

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
    const begun = beginNavClickLog(source, entry)
    if (isNavigating) {
      begun.settle('debounced')
      return undefined
    }
    isNavigating = true
    click = begun
    clearTimeout(unlockTimer)
    unlockTimer = setTimeout(() => {
      isNavigating = false
      begun.expire(lockMs)
    }, lockMs)
    return begun
  }

  function guardTakesExit(kind: ExitRequest['kind'], exit: () => void): boolean {
    const taken =
      !isReplay && navigationState.unsavedChangesExitGuardPage?.interceptUnsavedChangesExit({ kind, exit })
    if (taken) click?.settle('confirm-popup')
    return taken === true
  }

  async function gotoBack(): Promise<void> {
    if (!begin('back', BACK_LOCK_MS)) return
    const goBack = () => $goBack({ refresh: true })
    try {
      if (guardTakesExit('navbar-back', () => void goBack())) return
      await goBack()
      click?.settle('back')
    } catch (error) {
      console.error('返回失败', error)
      click?.settle('back-error', { message: errorText(error) })
    }
  }

  async function gotoPage(target: MenuEntry | 'home'): Promise<void> {
    if (!begin('menu', MENU_LOCK_MS, target === 'home' ? undefined : target)) return
    await follow(target)
  }

  async function follow(target: MenuEntry | 'home'): Promise<void> {
    const kind = target === 'home' ? 'navbar-home' : 'navbar-menu'
    const replay = async () => {
      isReplay = true
      await follow(target)
      isReplay = false
    }
    if (guardTakesExit(kind, () => void replay())) return
    const activeBefore = app.pageActive
    try {
      if (target === 'home') await goHome()
      else if (app.certNum) await switchRecord(target)
      else if (app.isDetailMenu) await openRecord(await findRecord(target))
      else {
        await $goLevel1(target.url, 'reLaunch')
        click?.settle('navigated', { via: 'level1-menu' })
      }
    } catch (error) {
      console.error('菜单跳转失败', error)
      click?.settle('error', { message: errorText(error) })
      tell('跳转出错了')
      app.setPageActive(activeBefore)
    }
  }

  async function goHome(): Promise<void> {
    app.clearActiveMenuList()
    app.setPageActive('0')
    await $goLevel1(HOME)
    click?.settle('navigated', { via: 'level1-home' })
  }

  /** Nothing when the record can't be opened; the doctor has been told why. */
  async function findRecord(entry: MenuEntry): Promise<DetailTarget | undefined> {
    const { routeKey = '' } = entry
    const resolver = DETAIL_ROUTES.get(routeKey)
    if (!resolver) {
      fileLogger.warn('NAV-CLICK', '没有对应的详情路由', { routeKey })
      click?.settle('no-route', { routeKey })
      return undefined
    }
    const search = resolveInTime(resolver, app.certNum)
    const answer = await (click ? click.during(search) : search)
    if (!answer) {
      fileLogger.error('NAV-CLICK', '详情查询超时', { routeKey })
      click?.settle('precheck-timeout', { routeKey })
      tell('数据库繁忙，请稍后重试')
      return undefined
    }
    if ('url' in answer) return answer
    tell(answer.error)
    click?.settle('no-url', { message: answer.error })
    return undefined
  }

  async function openRecord(target: DetailTarget | undefined): Promise<void> {
    if (!target) return
    if (target.notice) $toast(target.notice)
    await $goLevel2(target.url, app.certNum, 'redirectTo', target.params)
    click?.settle('navigated', { via: 'redirectTo', url: target.url })
  }

  async function switchRecord(entry: MenuEntry): Promise<void> {
    if (entry.url1 && entry.url1 === getCurrentPagePath()) {
      tell('已在当前编辑页')
      click?.settle('already-here')
      return
    }
    const target = await findRecord(entry)
    if (!target) return
    if (isReplay || navigationState.switchMenuGuardPage?.hasUnsavedChanges() === false)
      return openRecord(target)

    click?.settle('confirm-popup')
    const saveSupported = findPage(getCurrentPagePath())?.savesOnSwitch === true
    const answer = await askSwitchMenu(entry.name1 || entry.name || '目标模块', saveSupported)
    if (answer === 'cancel') return
    if (answer === 'discard') return openRecord(target)
    if (await saveOpenRecord(entry)) await openRecord(await findRecord(entry))
    else tell('未能保存，已留在当前页面')
  }

  /** Asks the open page to save itself. It stays open unless it answers that it did. */
  function saveOpenRecord(item: MenuEntry): Promise<boolean> {
    const page = platform.navigation.pages().at(-1)?.key
    return new Promise((resolve) => {
      const stopListening = platform.events.on('app:savedCurrentForm', (payload) => {
        const answer = payload as { page: number; saved: boolean }
        if (answer.page === page) settle(answer.saved)
      })
      const timer = setTimeout(() => settle(false), SAVE_WAIT_MS)
      const settle = (saved: boolean) => {
        clearTimeout(timer)
        stopListening()
        navigationState.pendingSwitchAfterSave = undefined
        resolve(saved)
      }
      navigationState.pendingSwitchAfterSave = { item, curPageActive: app.pageActive }
      platform.events.emit('app:saveCurrentForm', navigationState.pendingSwitchAfterSave)
    })
  }

  onBeforeUnmount(() => clearTimeout(unlockTimer))

  return { detailMenus, activeMenuType, gotoPage, gotoBack }
}
