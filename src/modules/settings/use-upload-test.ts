/** Finds out which of a resident's archives the server accepts, by uploading one after the other. */
import { type Ref, reactive, ref } from 'vue'
import { errorText } from '@/common/errors'
import { getLoginInfo } from '@/config/cache'
import { runLongTask } from '@/guards/app-busy'
import { platform } from '@/platform'
import { uploadRecords } from '@/upload/upload'
import {
  ARCHIVE_EXISTS_MESSAGE,
  isServerLinkedProfileRow,
  type ProfileDuplicateGroup,
  type ProfileRow,
  readProfileRow,
  type UploadTestState,
} from './duplicate-archives'

export const showLongToast = (text: string): void => platform.feedback.toast({ text, duration: 3_000 })

export function useUploadTest(groups: Ref<ProfileDuplicateGroup[]>) {
  const testStates = reactive(new Map<number, UploadTestState>())
  const isTesting = ref(false)

  const isOnServer = (row: ProfileRow) =>
    isServerLinkedProfileRow(row) || testStates.get(row.id)?.state === 'uploadable'
  const markAsRefused = ({ id }: ProfileRow, reasonText: string) =>
    testStates.set(id, { state: 'not-uploadable', reasonText })

  async function offerUploadTest(): Promise<void> {
    if (isTesting.value) return
    const { account, passwordMd5 } = getLoginInfo()
    if (!account || !passwordMd5) return showLongToast('用户信息缺失，请重新登录')
    for (const { rows } of groups.value) {
      if (!rows.some(isOnServer)) continue
      for (const row of rows) if (!isOnServer(row)) markAsRefused(row, ARCHIVE_EXISTS_MESSAGE)
    }
    const groupsToTest = groups.value.filter(({ rows }) => !rows.some(isOnServer))
    const archiveCount = groupsToTest.reduce((sum, { rows }) => sum + rows.length, 0)
    if (!archiveCount) return showLongToast('没有需要试传的档案（各组在后台都已有记录）')
    const isConfirmed = await platform.feedback.ask({
      title: '上传测试',
      content: `将对 ${archiveCount} 份未上传的重复档案逐份尝试真实上传：同证号最多一份会上传成功并自动作为保留份，其余档案不再上传（后台已有同证号，再传就是重复）。\n\n上传成功会写入后台。是否开始？`,
      confirm: '开始测试',
    })
    if (isConfirmed) await runLongTask(() => runUploadTest(groupsToTest))
  }

  /**
   * Uploads one archive to see whether the server accepts it. Returns false if the server can't be reached or its reply
   * is unclear, because that says nothing about the archive.
   */
  async function testArchive(group: ProfileDuplicateGroup, index: number): Promise<boolean> {
    const { id } = group.rows[index]!
    testStates.set(id, { state: 'testing', reasonText: '' })
    const outcome = await uploadRecords('profile', [{ id }], { deviceId: false, silent: true })
    // Reads the row again, because the upload has changed it.
    const row = await readProfileRow(id)
    if (row) group.rows[index] = row
    if (outcome.isOffline || outcome.isInDoubt) {
      testStates.delete(id)
      showLongToast(outcome.message)
      return false
    }
    if (outcome.success) {
      testStates.set(id, { state: 'uploadable', reasonText: '' })
      group.keeperId = id
    } else {
      const reason = row ? outcome.failed[0]?.reason || '上传失败' : '档案行不存在（可能已被同步变更）'
      testStates.set(id, { state: 'not-uploadable', reasonText: reason })
    }
    return true
  }

  /** Uploads one archive at a time, because the server would accept two of one resident if they arrived together. */
  async function runUploadTest(groupsToTest: readonly ProfileDuplicateGroup[]): Promise<void> {
    isTesting.value = true
    const counts = { uploadable: 0, refused: 0 }
    try {
      for (const group of groupsToTest) {
        for (const [i, row] of group.rows.entries()) {
          if (group.rows.some(isOnServer)) markAsRefused(row, '同证号的保留份已上传成功，这一份不再上传')
          else if (!(await testArchive(group, i))) return
          counts[testStates.get(row.id)?.state === 'uploadable' ? 'uploadable' : 'refused']++
        }
      }
      showLongToast(`测试完成：可上传 ${counts.uploadable} 份，不能上传 ${counts.refused} 份`)
    } catch (error) {
      console.error('[重复档案清理] 上传测试异常', error)
      showLongToast(`上传测试异常：${errorText(error)}`)
    } finally {
      isTesting.value = false
    }
  }

  return { testStates, isTesting, isOnServer, offerUploadTest }
}
