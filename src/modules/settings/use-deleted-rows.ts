/** Restores rows that were deleted on this device, after showing the doctor what they are. */

import { reactive } from 'vue'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import {
  countRestorableDeletedRowsByTable,
  countRestoreIdentityConflictsByTable,
  restoreDeletedRowsWithProgress,
} from '@/database/upkeep/restore'
import { runLongTask } from '@/guards/app-busy'
import { platform } from '@/platform'

const formatRecordCount = (label: string, count: number) => `· ${label}：${count} 条`

/** Returns the kinds of records with restorable rows, or undefined after an error. */
async function countRestorableRows() {
  try {
    const counts = await withLoadingMask('统计中...', (loadingMask) =>
      countRestorableDeletedRowsByTable(({ label, index, total }) =>
        loadingMask.title(`统计${label}(${index}/${total})...`),
      ),
    )
    return counts.filter(({ count }) => count > 0)
  } catch (error) {
    console.error('[数据恢复] 统计失败', error)
    platform.feedback.toast({ text: '统计失败，请重试' })
    return undefined
  }
}

/** Returns a warning if restored records would duplicate others of the same resident and day, or else an empty text. */
async function getConflictWarning(): Promise<string> {
  try {
    const conflicts = (await countRestoreIdentityConflictsByTable()).filter(
      ({ conflictCount }) => conflictCount > 0,
    )
    if (!conflicts.length) return ''
    const lines = conflicts.map(
      ({ label, conflictCount }) =>
        `⚠️ ${label}：其中 ${conflictCount} 条与现有数据同证号/同日，恢复后会出现重复记录`,
    )
    return `\n\n${lines.join('\n')}\n\n如非刻意找回这些历史记录，请点「取消」。`
  } catch (error) {
    console.error('[数据恢复] 恢复冲突预检失败', error)
    return ''
  }
}

export function useDeletedRowsRestore() {
  // `visible` does two jobs: it shows the progress display, and it tells offerRestore that a
  // restore is running. Each way out of restoreDeletedRows must therefore reset it, or the tool
  // would stay blocked.
  const restoreProgress = reactive({ visible: false, text: '', percent: 0 })
  let isCounting = false

  async function restoreDeletedRows(): Promise<void> {
    Object.assign(restoreProgress, { visible: true, text: '准备恢复...', percent: 0 })
    try {
      const { grandRestored, tables } = await runLongTask(() =>
        restoreDeletedRowsWithProgress((currentProgress) => {
          // The percentage comes ready-made from the database code. The text shows two levels:
          // 3/10 for the current kind of record and, say, 13/40 for all kinds together.
          restoreProgress.percent = currentProgress.percent
          restoreProgress.text = `正在恢复${currentProgress.label} ${currentProgress.tableRestored}/${currentProgress.tableTotal} 条（累计 ${currentProgress.grandRestored}/${currentProgress.grandTotal}）`
        }),
      )
      // Hidden before the result is shown, so that the progress display doesn't stay up behind the
      // dialog while it waits for an answer.
      restoreProgress.visible = false
      // Kinds of which nothing was restored get no line.
      const lines = tables.flatMap(({ label, restored }) =>
        restored ? [formatRecordCount(label, restored)] : [],
      )
      await platform.feedback.ask({
        title: '恢复完成',
        content: [`已恢复 ${grandRestored} 条数据`, ...lines].join('\n'),
        confirm: '知道了',
        cancel: false,
      })
      platform.events.emit('refresh', { refresh: true })
    } catch (error) {
      console.error('[数据恢复] 恢复失败', error)
      restoreProgress.visible = false
      platform.feedback.toast({ text: `恢复失败：${errorText(error)}`, duration: 3_000 })
    }
  }

  async function offerRestore(): Promise<void> {
    // Ignores a second tap during the count or the restore. countRestorableRows catches its own
    // errors, so isCounting is reset below without a finally block.
    if (restoreProgress.visible || isCounting) return
    isCounting = true
    const restorableCounts = await countRestorableRows()
    isCounting = false
    // The failed count has already shown its toast, so nothing more is said here.
    if (!restorableCounts) return
    if (!restorableCounts.length) {
      await platform.feedback.ask({
        title: '恢复已删数据',
        content: '本功能用于找回已删除（软删除）的数据。\n\n当前没有可恢复的已删除数据',
        confirm: '知道了',
        cancel: false,
      })
      return
    }
    // With 3 visits and 2 archives to restore, for example, the message gives a total of 5 and a
    // line for each kind.
    const total = restorableCounts.reduce((sum, { count }) => sum + count, 0)
    const lines = restorableCounts.map(({ label, count }) => formatRecordCount(label, count))
    // Duplicates are looked up only once there is something to restore, and before the question,
    // so that the doctor sees the warning while cancelling is still possible.
    const conflictText = await withLoadingMask('统计中...', getConflictWarning)
    const isConfirmed = await platform.feedback.ask({
      title: '恢复已删除数据',
      content: `检测到已删除（软删除）且当前无相同记录的数据共 ${total} 条：\n${lines.join('\n')}\n\n仅恢复已被删除且当前不存在相同记录的条目。恢复过程较慢，请耐心等待并保持应用在前台。${conflictText}`,
      confirm: '开始恢复',
    })
    if (isConfirmed) await restoreDeletedRows()
  }

  return { progress: restoreProgress, offerRestore }
}
