/** Finds residents with several archives, and deletes all but the selected ones. */

import { computed, ref } from 'vue'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { platform } from '@/platform'
import {
  collectActiveProfileDuplicateGroups,
  type ProfileDuplicateGroup,
  softDeleteDuplicateProfileRows,
} from './duplicate-archives'
import { showLongToast, useUploadTest } from './use-upload-test'

/**
 * The returned functions share `groups`: a scan fills it, the upload test can change its keeperId
 * values, and the cleanup deletes according to them.
 */
export function useDuplicateArchives(isPopupOpen: () => boolean, closePopup: () => void) {
  const groups = ref<ProfileDuplicateGroup[]>([])
  const isScanning = ref(false)
  const { testStates, isTesting, isOnServer, offerUploadTest } = useUploadTest(groups)
  // One archive of each group stays, so groups of 3 and 2 archives give 2 + 1 = 3.
  const surplusCount = computed(() => groups.value.reduce((sum, { rows }) => sum + rows.length - 1, 0))

  async function scanForDuplicates(): Promise<void> {
    if (isScanning.value) return
    isScanning.value = true
    // The states are stored by archive id and belong to the previous scan. Kept longer, they would
    // label archives that may have changed since.
    testStates.clear()
    try {
      groups.value = await collectActiveProfileDuplicateGroups()
    } catch (error) {
      console.error('[重复档案清理] 扫描失败', error)
      // Old groups must not stay on the page after a failed scan. Emptying them also skips the
      // upload test below.
      groups.value = []
      showLongToast(`扫描失败：${errorText(error)}`)
    }
    isScanning.value = false
    // The popup may have been closed during the scan, and then no question should appear.
    if (groups.value.length && isPopupOpen()) await offerUploadTest()
  }

  async function offerCleanup(): Promise<void> {
    // A running test can still move keeperId to another archive, so the counts below wouldn't
    // match what gets deleted.
    if (isTesting.value) return
    const keptRows = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id === keeperId))
    const surplusRows = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id !== keeperId))
    const surplusOnServerCount = surplusRows.filter(isOnServer).length
    const unsentKeptCount = keptRows.filter((row) => !isOnServer(row)).length
    // If the server's archive is kept, those that exist only on this device can't be restored later.
    const unrestorableCount = groups.value
      .filter(({ rows, keeperId }) => rows.some((row) => row.id === keeperId && isOnServer(row)))
      .flatMap(({ rows }) => rows.filter((row) => !isOnServer(row))).length
    // If a group of 3 keeps the server's archive and the other 2 exist only here, both counts are
    // 2, and the promise that deleted archives can be found again is left out.
    const isAnyRestorable = unrestorableCount < surplusRows.length
    // A count of 0 makes its `&&` expression 0, which filter(Boolean) removes, so only the
    // warnings that apply are shown.
    const paragraphs = [
      `将保留 ${keptRows.length} 组各 1 份，清理其余 ${surplusRows.length} 份${isAnyRestorable ? '（软删除，可从「恢复已删数据」找回）' : ''}。`,
      unrestorableCount &&
        `⚠️ 其中 ${unrestorableCount} 份只在本机，而后台已有同证号的档案：清理后不能找回，请先核对内容。`,
      surplusOnServerCount &&
        `⚠️ 其中 ${surplusOnServerCount} 份已上传后台：本地清理后，下次登录同步可能会从后台重新同步回来；彻底去重需在后台平台删除对应档案。`,
      unsentKeptCount &&
        `建议：保留的档案中有 ${unsentKeptCount} 份尚未上传，清理后请在个人档案列表中点「一键上传」。`,
    ]
    const isConfirmed = await platform.feedback.ask({
      title: '确认清理重复档案',
      content: paragraphs.filter(Boolean).join('\n\n'),
      confirm: '确认清理',
      cancel: '再看看',
      destroys: true,
    })
    if (isConfirmed) await deleteSurplusRows(surplusRows.length, isAnyRestorable)
  }

  // Both parameters were worked out before the question, so the final message repeats what the
  // doctor confirmed. The deletion itself takes its rows from `groups`.
  async function deleteSurplusRows(count: number, isAnyRestorable: boolean): Promise<void> {
    let wasDeleted: boolean
    try {
      wasDeleted = await withLoadingMask('清理中...', () => softDeleteDuplicateProfileRows(groups.value))
    } catch (error) {
      console.error('[重复档案清理] 清理失败', error)
      return showLongToast(`清理失败：${errorText(error)}`)
    }
    // False means that nothing was deleted because a displayed row no longer matches the database.
    // The popup stays open, and the new scan gives the doctor current rows to check before
    // confirming again.
    if (!wasDeleted) {
      await platform.feedback.ask({
        title: '数据已变化',
        content: '部分待清理档案已被同步或其它操作改变，本次清理已中止。已为你重新扫描，请核对后再确认。',
        confirm: '重新扫描',
        cancel: false,
      })
      return scanForDuplicates()
    }
    // Closed only after a successful deletion, so after an error the groups remain there for
    // another attempt.
    closePopup()
    await platform.feedback.ask({
      title: '清理完成',
      content: `已清理 ${count} 份重复档案。${isAnyRestorable ? '\n\n如误清理，可到「恢复已删数据」找回（找回会重新出现重复，请谨慎）。' : ''}`,
      confirm: '知道了',
      cancel: false,
    })
    platform.events.emit('refresh', { refresh: true })
  }

  return {
    groups,
    testStates,
    isScanning,
    isTesting,
    surplusCount,
    scan: scanForDuplicates,
    offerUploadTest,
    offerCleanup,
  }
}
