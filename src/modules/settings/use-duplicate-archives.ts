/** Finds residents with several archives, and deletes all but the one that is kept. */

import { computed, ref } from 'vue'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/waiting'
import { platform } from '@/platform'
import {
  collectActiveProfileDuplicateGroups,
  type ProfileDuplicateGroup,
  softDeleteDuplicateProfileRows,
} from './duplicate-archives'
import { showLongToast, useUploadTest } from './use-upload-test'

export function useDuplicateArchives(isShown: () => boolean, close: () => void) {
  const groups = ref<ProfileDuplicateGroup[]>([])
  const isScanning = ref(false)
  const { tests, isTesting, isOnServer, offerUploadTest } = useUploadTest(groups)
  const surplus = computed(() => groups.value.reduce((sum, { rows }) => sum + rows.length - 1, 0))

  async function scan(): Promise<void> {
    if (isScanning.value) return
    isScanning.value = true
    tests.clear()
    try {
      groups.value = await collectActiveProfileDuplicateGroups()
    } catch (error) {
      console.error('[重复档案清理] 扫描失败', error)
      groups.value = []
      showLongToast(`扫描失败：${errorText(error)}`)
    }
    isScanning.value = false
    if (groups.value.length && isShown()) await offerUploadTest()
  }

  async function offerCleanup(): Promise<void> {
    if (isTesting.value) return
    const kept = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id === keeperId))
    const others = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id !== keeperId))
    const returning = others.filter(isOnServer).length
    const waiting = kept.filter((row) => !isOnServer(row)).length
    // Nobody can restore one that was only here while the server's stays.
    const lost = groups.value
      .filter(({ rows, keeperId }) => rows.some((row) => row.id === keeperId && isOnServer(row)))
      .flatMap(({ rows }) => rows.filter((row) => !isOnServer(row))).length
    const isRestorable = lost < others.length
    const content = [
      `将保留 ${kept.length} 组各 1 份，清理其余 ${others.length} 份${isRestorable ? '（软删除，可从「恢复已删数据」找回）' : ''}。`,
      lost && `⚠️ 其中 ${lost} 份只在本机，而后台已有同证号的档案：清理后不能找回，请先核对内容。`,
      returning &&
        `⚠️ 其中 ${returning} 份已上传后台：本地清理后，下次登录同步可能会从后台重新同步回来；彻底去重需在后台平台删除对应档案。`,
      waiting && `建议：保留的档案中有 ${waiting} 份尚未上传，清理后请在个人档案列表中点「一键上传」。`,
    ]
    const confirmed = await platform.feedback.ask({
      title: '确认清理重复档案',
      content: content.filter(Boolean).join('\n\n'),
      confirm: '确认清理',
      cancel: '再看看',
      destroys: true,
    })
    if (confirmed) await cleanUp(others.length, isRestorable)
  }

  async function cleanUp(count: number, isRestorable: boolean): Promise<void> {
    let isDone: boolean
    try {
      isDone = await withLoadingMask('清理中...', () => softDeleteDuplicateProfileRows(groups.value))
    } catch (error) {
      console.error('[重复档案清理] 清理失败', error)
      return showLongToast(`清理失败：${errorText(error)}`)
    }
    if (!isDone) {
      await platform.feedback.ask({
        title: '数据已变化',
        content: '部分待清理档案已被同步或其它操作改变，本次清理已中止。已为你重新扫描，请核对后再确认。',
        confirm: '重新扫描',
        cancel: false,
      })
      return scan()
    }
    close()
    await platform.feedback.ask({
      title: '清理完成',
      content: `已清理 ${count} 份重复档案。${isRestorable ? '\n\n如误清理，可到「恢复已删数据」找回（找回会重新出现重复，请谨慎）。' : ''}`,
      confirm: '知道了',
      cancel: false,
    })
    platform.events.emit('refresh', { refresh: true })
  }

  return { groups, tests, isScanning, isTesting, surplus, scan, offerUploadTest, offerCleanup }
}
