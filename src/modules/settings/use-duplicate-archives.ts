/** Finds residents with several archives, asks the server which of them it takes, and deletes the others. */
import { computed, reactive, ref } from 'vue'
import { errorText } from '@/common/errors'
import { getLoginInfo } from '@/config/cache'
import { platform } from '@/platform'
import { uploadKind } from '@/upload/upload'
import {
  collectActiveProfileDuplicateGroups,
  isServerLinkedProfileRow,
  OCCUPIED,
  type ProfileDuplicateGroup,
  type ProfileRow,
  readProfileRow,
  softDeleteDuplicateProfileRows,
  type UploadTestState,
} from './duplicate-archives'

const toast = (text: string) => platform.feedback.toast({ text, duration: 3_000 })

export function useDuplicateArchives(isShown: () => boolean, close: () => void) {
  const groups = ref<ProfileDuplicateGroup[]>([])
  const tests = reactive(new Map<number, UploadTestState>())
  const isScanning = ref(false)
  const isTesting = ref(false)
  const surplus = computed(() => groups.value.reduce((sum, { rows }) => sum + rows.length - 1, 0))

  const isOnServer = (row: ProfileRow) =>
    isServerLinkedProfileRow(row) || tests.get(row.id)?.state === 'uploadable'
  const refuse = ({ id }: ProfileRow, reasonText: string) =>
    tests.set(id, { state: 'not-uploadable', reasonText })

  async function scan(): Promise<void> {
    if (isScanning.value) return
    isScanning.value = true
    tests.clear()
    try {
      groups.value = await collectActiveProfileDuplicateGroups()
    } catch (error) {
      console.error('[重复档案清理] 扫描失败', error)
      groups.value = []
      toast(`扫描失败：${errorText(error)}`)
    }
    isScanning.value = false
    if (groups.value.length && isShown()) await offerUploadTest()
  }

  async function offerUploadTest(): Promise<void> {
    if (isTesting.value) return
    const { account, passwordMd5 } = getLoginInfo()
    if (!account || !passwordMd5) return toast('用户信息缺失，请重新登录')
    for (const { rows } of groups.value) {
      if (!rows.some(isOnServer)) continue
      for (const row of rows) if (!isOnServer(row)) refuse(row, OCCUPIED)
    }
    const open = groups.value.filter(({ rows }) => !rows.some(isOnServer))
    const count = open.reduce((sum, { rows }) => sum + rows.length, 0)
    if (!count) return toast('没有需要试传的档案（各组在后台都已有记录）')
    const confirmed = await platform.feedback.ask({
      title: '上传测试',
      content: `将对 ${count} 份未上传的重复档案逐份尝试真实上传：同证号最多一份会上传成功并自动作为保留份，其余档案不再上传（后台已有同证号，再传就是重复）。\n\n上传成功会写入后台。是否开始？`,
      confirm: '开始测试',
    })
    if (confirmed) await runUploadTest(open)
  }

  /** Answers false when the server can't be reached: that says nothing about the archive. */
  async function testRow(group: ProfileDuplicateGroup, index: number): Promise<boolean> {
    const { id } = group.rows[index]!
    tests.set(id, { state: 'testing', reasonText: '' })
    const outcome = await uploadKind('profile', [{ id }], { deviceId: false, silent: true })
    // The answer has changed the row.
    const row = await readProfileRow(id)
    if (row) group.rows[index] = row
    if (outcome.isOffline) {
      tests.delete(id)
      toast(outcome.message)
      return false
    }
    if (outcome.success) {
      tests.set(id, { state: 'uploadable', reasonText: '' })
      group.keeperId = id
    } else {
      const reason = row ? outcome.failed[0]?.reason || '上传失败' : '档案行不存在（可能已被同步变更）'
      tests.set(id, { state: 'not-uploadable', reasonText: reason })
    }
    return true
  }

  /** One after the other, because the server would take two that arrive together. */
  async function runUploadTest(open: readonly ProfileDuplicateGroup[]): Promise<void> {
    isTesting.value = true
    const counts = { uploadable: 0, refused: 0 }
    try {
      for (const group of open) {
        for (const [i, row] of group.rows.entries()) {
          if (group.rows.some(isOnServer)) refuse(row, '同证号的保留份已上传成功，这一份不再上传')
          else if (!(await testRow(group, i))) return
          counts[tests.get(row.id)?.state === 'uploadable' ? 'uploadable' : 'refused']++
        }
      }
      toast(`测试完成：可上传 ${counts.uploadable} 份，不能上传 ${counts.refused} 份`)
    } catch (error) {
      console.error('[重复档案清理] 上传测试异常', error)
      toast(`上传测试异常：${errorText(error)}`)
    } finally {
      isTesting.value = false
    }
  }

  async function offerCleanup(): Promise<void> {
    if (isTesting.value) return
    const kept = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id === keeperId))
    const others = groups.value.flatMap(({ rows, keeperId }) => rows.filter(({ id }) => id !== keeperId))
    const returning = others.filter(isOnServer).length
    const waiting = kept.filter((row) => !isOnServer(row)).length
    const content = [
      `将保留 ${kept.length} 组各 1 份，清理其余 ${others.length} 份（软删除，可从「恢复已删数据」找回）。`,
      returning &&
        `⚠️ 其中 ${returning} 份已上传后台：本地清理后，下次登录同步可能会从后台重新同步回来；彻底去重需在后台平台删除对应档案。`,
      waiting && `建议：保留的档案中有 ${waiting} 份尚未上传，清理后请在「上传全部」中上传。`,
    ]
    const confirmed = await platform.feedback.ask({
      title: '确认清理重复档案',
      content: content.filter(Boolean).join('\n\n'),
      confirm: '确认清理',
      cancel: '再看看',
      destroys: true,
    })
    if (confirmed) await cleanUp(others.length)
  }

  async function cleanUp(count: number): Promise<void> {
    const waiting = platform.feedback.wait('清理中...')
    let isDone: boolean
    try {
      isDone = await softDeleteDuplicateProfileRows(groups.value)
    } catch (error) {
      console.error('[重复档案清理] 清理失败', error)
      return toast(`清理失败：${errorText(error)}`)
    } finally {
      waiting.close()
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
      content: `已清理 ${count} 份重复档案。\n\n如误清理，可到「恢复已删数据」找回（找回会重新出现重复，请谨慎）。`,
      confirm: '知道了',
      cancel: false,
    })
    platform.events.emit('refresh', { refresh: true })
  }

  return { groups, tests, isScanning, isTesting, surplus, scan, offerUploadTest, offerCleanup }
}
