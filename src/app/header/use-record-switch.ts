/** From one of a resident's records to another: find it, ask about unsaved changes, open it in the place of this one. */
import { shallowRef } from 'vue'
import { $toast } from '@/common/toast'
import { fileLogger } from '@/logging/file-logger'
import { askSwitchMenu } from '@/navigation/choices'
import { findOpenPage, getOpenRecord, type OpenRecord, returnToPage } from '@/navigation/open-record'
import { findPage } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { findPageGuard } from '@/navigation/unsaved-changes'
import type { DetailTarget } from '@/navigation/way-to-record'
import { type OpenPage, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { DETAIL_ROUTES } from '../detail-routes'
import type { TrackedClick } from './click-log'
import { resolveWithTimeout } from './resolve-in-time'
import { showBlockingToast } from './tell'

/** A later click overtakes an earlier one that is still looking: the earlier one then opens nothing. */
export function useRecordSwitch(isOvertaken: (click: TrackedClick) => boolean) {
  const certNum = () => getOpenRecord()?.certNum ?? ''
  const topPage = () => platform.navigation.pages().at(-1)?.key
  /** The entry whose record is being looked for. */
  const sought = shallowRef<MenuEntry>()

  /** Nothing when the record can't be opened; the doctor has been told why. */
  async function findRecord(entry: MenuEntry, click: TrackedClick): Promise<DetailTarget | undefined> {
    const { routeKey = '' } = entry
    const resolver = DETAIL_ROUTES.get(routeKey)
    if (!resolver) {
      fileLogger.warn('NAV-CLICK', '没有对应的详情路由', { routeKey })
      click.settle('no-route', { routeKey })
      return undefined
    }
    const shown = topPage()
    sought.value = entry
    const answer = await click.during(resolveWithTimeout(resolver, certNum())).finally(() => {
      if (sought.value === entry) sought.value = undefined
    })
    // Nor does it take the doctor away from a page that was opened since.
    if (isOvertaken(click) || topPage() !== shown) {
      click.settle('overtaken')
      return undefined
    }
    if (!answer) {
      fileLogger.error('NAV-CLICK', '详情查询超时', { routeKey })
      click.settle('precheck-timeout', { routeKey })
      showBlockingToast('数据库繁忙，请稍后重试')
      return undefined
    }
    if ('url' in answer) return answer
    click.settle('no-url', { message: answer.error })
    showBlockingToast(answer.error)
    return undefined
  }

  /** A record of this kind that is still open below is returned to: a second copy would go its own way. */
  async function open({ url, params, notice }: DetailTarget, click: TrackedClick): Promise<void> {
    const isOpen = findOpenPage(normalizePagePath(url), certNum())
    if (isOpen) await returnToPage(isOpen)
    else {
      if (notice) $toast(notice)
      await $goLevel2(url, certNum(), 'redirectTo', params)
    }
    click.settle('navigated', { via: isOpen ? 'back' : 'redirectTo', url })
  }

  /** Asks the open page to save itself. It stays open unless it answers that it did, and says itself why it didn't. */
  async function saveOpenRecord({ key }: OpenPage, item: MenuEntry): Promise<boolean> {
    navigationState.pendingSwitchAfterSave = { item, curPageActive: useAppStore().pageActive }
    const saved = await new Promise<boolean>((resolve) => {
      const stopListening = platform.events.on('app:savedCurrentForm', (answer) => {
        if (answer.page !== key) return
        stopListening()
        resolve(answer.saved)
      })
      platform.events.emit('app:saveCurrentForm')
    })
    navigationState.pendingSwitchAfterSave = undefined
    return saved
  }

  async function switchRecord({ page }: OpenRecord, entry: MenuEntry, click: TrackedClick): Promise<void> {
    const isCovered = topPage() !== page.key
    // The doctor sees the record that the next questions are about.
    if (!(await returnToPage(page))) return click.settle('confirm-popup')
    if (entry.url1 && normalizePagePath(entry.url1) === page.route) {
      if (isCovered) return click.settle('navigated', { via: 'back' })
      click.settle('already-here')
      return showBlockingToast('已在当前编辑页')
    }
    const target = await findRecord(entry, click)
    if (!target) return
    const guard = findPageGuard(page)
    if (guard && !guard.hasUnsavedChanges()) return open(target, click)

    click.settle('confirm-popup')
    const canSave = guard !== undefined && findPage(page.route)?.savesOnSwitch === true
    const answer = await askSwitchMenu(entry.name1 || entry.name || '目标模块', canSave, guard?.subject?.())
    if (answer === 'discard') {
      guard?.dropChanges()
      await open(target, click)
    } else if (answer === 'save' && (await saveOpenRecord(page, entry))) {
      // Saving may have changed what there is to open.
      const found = await findRecord(entry, click)
      if (found) await open(found, click)
    }
  }

  return { sought, switchRecord }
}
