/** Recovers records from the journal, at the doctor's request or because some were missing at the start. */

import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { findBusinessTable } from '@/database/business-tables'
import { findStoredList, getRecoverablePreview, getRecoveryGap, restoreFromLogs } from '@/database/recovery'
import { runLongTask } from '@/guards/app-busy'
import { platform } from '@/platform'

/**
 * The preview, the count of dropped operations and the recovery share this period, so the numbers
 * that the doctor confirms cover the same days as the recovery.
 */
const JOURNAL_DAYS = 30

/** Returns a line for each kind of record: "· 随访记录：3 条". */
export function formatRecordCounts(counts: readonly (readonly [table: string, count: number])[]): string {
  // Business tables are looked up first, then stored lists. A name that neither knows still gets a
  // line, so its count isn't lost from the message.
  const getTableLabel = (table: string) =>
    findBusinessTable(table)?.label ?? findStoredList(table)?.label ?? '其他记录'
  return counts.map(([table, count]) => `· ${getTableLabel(table)}：${count} 条`).join('\n')
}

/**
 * `failed` is a function because the reason is known only once the error has been caught.
 */
interface RecoveryTexts {
  running: string
  done: string
  recovered: string
  failed: (reason: string) => string
}

/** Recovers records from the journal of the last `days` days, and shows the result. Returns false after an error. */
export async function recoverRecords(days: number, texts: RecoveryTexts): Promise<boolean> {
  try {
    const { total, recovered, incomplete, skipped, failed } = await runLongTask(() =>
      withLoadingMask(texts.running, (loadingMask) =>
        restoreFromLogs(days, (done, total) => loadingMask.title(`${texts.running}\n${done}/${total}`)),
      ),
    )
    // The extra paragraph appears only for a count above zero, so an ordinary recovery shows just
    // the four totals.
    const incompleteNote = incomplete ? `\n\n其中 ${incomplete} 条表单内容不完整，请打开核对补填` : ''
    await platform.feedback.ask({
      title: texts.done,
      content: `共处理 ${total} 条\n${texts.recovered} ${recovered} 条\n跳过 ${skipped} 条\n失败 ${failed} 条${incompleteNote}`,
      cancel: false,
    })
    // Sent after the doctor has closed the result, and only on success: an error jumps past it to
    // the toast.
    platform.events.emit('refresh', { refresh: true })
    return true
  } catch (error) {
    console.error('找回失败', error)
    platform.feedback.toast({ text: texts.failed(errorText(error)), duration: 3_000 })
    return false
  }
}

/**
 * The number of dropped operations only adds a warning, so a failure to read it counts as 0. A
 * failing preview does reject, and the caller reports it.
 */
async function scanJournal() {
  const { total, tables } = await getRecoverablePreview(JOURNAL_DAYS)
  const { dropped } = await getRecoveryGap(JOURNAL_DAYS).catch(() => ({ dropped: 0 }))
  return { total, tables, dropped }
}

export async function offerJournalRecovery(): Promise<void> {
  // The catch handler returns undefined, so a missing result means that the scan failed, while a
  // total of 0 means that it worked and found nothing.
  const scanResult = await withLoadingMask('扫描日志中...', scanJournal).catch((error) =>
    console.error('扫描日志失败', error),
  )
  if (!scanResult) return platform.feedback.toast({ text: '扫描日志失败' })
  if (!scanResult.total) return platform.feedback.toast({ text: `近${JOURNAL_DAYS}天无数据快照日志` })
  // Each pair becomes text when sorted below, such as "profile,3", so the lines are ordered by
  // table name and not by count.
  const counts = Object.entries(scanResult.tables).map(([table, { count }]) => [table, count] as const)
  const droppedNote = `\n\n⚠️注意：有 ${scanResult.dropped} 条操作因写入压力过大未能记入日志，这部分无法恢复。`
  const isConfirmed = await platform.feedback.ask({
    title: '从日志恢复数据',
    content: `检测到可恢复记录 ${scanResult.total} 条：\n${formatRecordCounts(counts.sort())}${scanResult.dropped ? droppedNote : ''}\n\n已存在的记录仅补全缺失字段，不会覆盖当前值；本次操作会写入审计日志。`,
    confirm: '开始恢复',
  })
  if (!isConfirmed) return
  // The returned success flag isn't needed here, because recoverRecords has already shown the
  // result or the error.
  await recoverRecords(JOURNAL_DAYS, {
    running: '恢复中...',
    done: '恢复完成',
    recovered: '恢复成功',
    failed: (reason) => `恢复失败：${reason}`,
  })
}
