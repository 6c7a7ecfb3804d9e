/**
 * Switches from one record of a resident to another: finds the record, asks about unsaved changes, and replaces the
 * page.
 */
import { shallowRef } from 'vue'
import { $toast } from '@/common/toast'
import { fileLogger } from '@/logging/file-logger'
import type { DetailTarget } from '@/navigation/detail-resolver'
import { findOpenPage, getOpenRecord, type OpenRecord, returnToPage } from '@/navigation/open-record'
import { findPage } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { askSaveBeforeSwitch } from '@/navigation/unsaved-changes-questions'
import { type OpenPage, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { DETAIL_ROUTES } from '../detail-routes'
import { showBlockingToast } from './blocking-toast'
import type { TrackedClick } from './click-log'
import { resolveWithTimeout } from './resolve-with-timeout'

/** `isOvertaken` returns true if the doctor has clicked again. The earlier click then opens nothing. */
export function useRecordSwitch(isOvertaken: (click: TrackedClick) => boolean) {
  const getOpenCertNum = () => getOpenRecord()?.certNum ?? ''
  const getTopPageKey = () => platform.navigation.pages().at(-1)?.key
  /** The entry whose record is being searched for. */
  const pendingEntry = shallowRef<MenuEntry>()

  /** Returns undefined if there is no record to open, or if the doctor has moved on during the search. */
  async function findTargetPage(entry: MenuEntry, click: TrackedClick): Promise<DetailTarget | undefined> {
    const { routeKey = '' } = entry
    const resolver = DETAIL_ROUTES.get(routeKey)
    if (!resolver) {
      fileLogger.warn('NAV-CLICK', '没有对应的详情路由', { routeKey })
      click.settle('no-route', { routeKey })
      return undefined
    }
    const initialPageKey = getTopPageKey()
    pendingEntry.value = entry
    const result = await click.during(resolveWithTimeout(resolver, getOpenCertNum())).finally(() => {
      if (pendingEntry.value === entry) pendingEntry.value = undefined
    })
    if (isOvertaken(click) || getTopPageKey() !== initialPageKey) {
      click.settle('overtaken')
      return undefined
    }
    if (!result) {
      fileLogger.error('NAV-CLICK', '详情查询超时', { routeKey })
      click.settle('precheck-timeout', { routeKey })
      showBlockingToast('数据库繁忙，请稍后重试')
      return undefined
    }
    if ('url' in result) return result
    click.settle('no-url', { message: result.error })
    showBlockingToast(result.error)
    return undefined
  }

  /**
   * Opens the record's page, or returns to it if it is still open below this one: two open copies could overwrite each
   * other.
   */
  async function openRecordPage({ url, params, notice }: DetailTarget, click: TrackedClick): Promise<void> {
    const alreadyOpenPage = findOpenPage(normalizePagePath(url), getOpenCertNum())
    if (alreadyOpenPage) await returnToPage(alreadyOpenPage)
    else {
      if (notice) $toast(notice)
      await $goLevel2(url, getOpenCertNum(), 'redirectTo', params)
    }
    click.settle('navigated', { via: alreadyOpenPage ? 'back' : 'redirectTo', url })
  }

  /** Asks the page to save its record. Returns false if that fails. The page has then told the doctor why. */
  async function saveOpenRecord({ key }: OpenPage, targetEntry: MenuEntry): Promise<boolean> {
    navigationState.pendingSwitchAfterSave = { item: targetEntry, curPageActive: useAppStore().pageActive }
    const isSaved = await new Promise<boolean>((resolve) => {
      const stopListening = platform.events.on('app:savedCurrentForm', (result) => {
        if (result.page !== key) return
        stopListening()
        resolve(result.saved)
      })
      platform.events.emit('app:saveCurrentForm')
    })
    navigationState.pendingSwitchAfterSave = undefined
    return isSaved
  }

  async function switchToMenuEntry(
    { page }: OpenRecord,
    entry: MenuEntry,
    click: TrackedClick,
  ): Promise<void> {
    const isRecordPageCovered = getTopPageKey() !== page.key
    // Shows the record that the next question is about.
    if (!(await returnToPage(page))) return click.settle('confirm-popup')
    if (entry.url1 && normalizePagePath(entry.url1) === page.route) {
      if (isRecordPageCovered) return click.settle('navigated', { via: 'back' })
      click.settle('already-here')
      return showBlockingToast('已在当前编辑页')
    }
    const target = await findTargetPage(entry, click)
    if (!target) return
    const guard = findPageGuard(page)
    if (guard && !guard.hasUnsavedChanges()) return openRecordPage(target, click)

    click.settle('confirm-popup')
    const canSave = guard !== undefined && findPage(page.route)?.savesOnSwitch === true
    const answer = await askSaveBeforeSwitch(
      entry.name1 || entry.name || '目标模块',
      canSave,
      guard?.subject?.(),
    )
    if (answer === 'discard') {
      guard?.dropChanges()
      await openRecordPage(target, click)
    } else if (answer === 'save' && (await saveOpenRecord(page, entry))) {
      // Searches again, because saving may have changed the result.
      const targetAfterSave = await findTargetPage(entry, click)
      if (targetAfterSave) await openRecordPage(targetAfterSave, click)
    }
  }

  return { pendingEntry, switchRecord: switchToMenuEntry }
}
