/** From one of a resident's records to another: find it, ask about unsaved changes, open it in the place of this one. */
import { $toast } from '@/common/toast'
import { fileLogger } from '@/logging/file-logger'
import { findPage } from '@/navigation/registry'
import { navigationState } from '@/navigation/shared-state'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import type { MenuEntry } from '@/store/menu'
import { askSwitchMenu } from '@/widgets/choices'
import { DETAIL_ROUTES } from '../detail-routes'
import { resolveInTime } from '../detail-routes/precheck'
import type { DetailTarget } from '../detail-routes/types'
import { getCurrentPagePath, type TrackedClick } from './click-log'
import { tell } from './tell'

const SAVE_WAIT_MS = 8_000

/** A later click overtakes an earlier one that is still looking: the earlier one then opens nothing. */
export function useRecordSwitch(isOvertaken: (click: TrackedClick) => boolean) {
  const app = useAppStore()

  /** Nothing when the record can't be opened; the doctor has been told why. */
  async function findRecord(entry: MenuEntry, click: TrackedClick): Promise<DetailTarget | undefined> {
    const { routeKey = '' } = entry
    const resolver = DETAIL_ROUTES.get(routeKey)
    if (!resolver) {
      fileLogger.warn('NAV-CLICK', '没有对应的详情路由', { routeKey })
      click.settle('no-route', { routeKey })
      return undefined
    }
    const answer = await click.during(resolveInTime(resolver, app.certNum))
    if (isOvertaken(click)) {
      click.settle('overtaken')
      return undefined
    }
    if (!answer) {
      fileLogger.error('NAV-CLICK', '详情查询超时', { routeKey })
      click.settle('precheck-timeout', { routeKey })
      tell('数据库繁忙，请稍后重试')
      return undefined
    }
    if ('url' in answer) return answer
    click.settle('no-url', { message: answer.error })
    tell(answer.error)
    return undefined
  }

  async function open({ url, params, notice }: DetailTarget, click: TrackedClick): Promise<void> {
    if (notice) $toast(notice)
    await $goLevel2(url, app.certNum, 'redirectTo', params)
    click.settle('navigated', { via: 'redirectTo', url })
  }

  async function openRecord(entry: MenuEntry, click: TrackedClick): Promise<void> {
    const target = await findRecord(entry, click)
    if (target) await open(target, click)
  }

  /** `mayAsk` is false once the doctor has said what becomes of the changes. */
  async function switchRecord(entry: MenuEntry, click: TrackedClick, mayAsk: boolean): Promise<void> {
    if (entry.url1 && entry.url1 === getCurrentPagePath()) {
      click.settle('already-here')
      tell('已在当前编辑页')
      return
    }
    const target = await findRecord(entry, click)
    if (!target) return
    if (!mayAsk || navigationState.switchMenuGuardPage?.hasUnsavedChanges() === false) {
      return open(target, click)
    }
    click.settle('confirm-popup')
    const canSave = findPage(getCurrentPagePath())?.savesOnSwitch === true
    const answer = await askSwitchMenu(entry.name1 || entry.name || '目标模块', canSave)
    if (answer === 'discard') await open(target, click)
    // Saving may have changed what there is to open.
    else if (answer === 'save' && (await saveOpenRecord(entry))) await openRecord(entry, click)
  }

  /** Asks the open page to save itself. It stays open unless it answers that it did, and says itself why it didn't. */
  async function saveOpenRecord(item: MenuEntry): Promise<boolean> {
    const page = platform.navigation.pages().at(-1)?.key
    const pending = { item, curPageActive: app.pageActive }
    const saved = await new Promise<boolean>((resolve) => {
      const stopListening = platform.events.on('app:savedCurrentForm', (answer) => {
        if (answer.page === page) settle(answer.saved)
      })
      const timer = setTimeout(() => {
        tell('还没有保存完成，已留在当前页面')
        settle(false)
      }, SAVE_WAIT_MS)
      const settle = (answer: boolean) => {
        clearTimeout(timer)
        stopListening()
        resolve(answer)
      }
      navigationState.pendingSwitchAfterSave = pending
      platform.events.emit('app:saveCurrentForm')
    })
    navigationState.pendingSwitchAfterSave = undefined
    return saved
  }

  return { openRecord, switchRecord }
}
