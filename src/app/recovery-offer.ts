import { getJournalDaysToCheck, markJournalChecked } from '@/database/health/file-check'
import { findMissingSnapshotRecords } from '@/database/recovery'
import { describeCounts, recoverRecords } from '@/modules/settings/recover-records'
import { platform } from '@/platform'

const CHECK_DELAY_MS = 20_000

/** Some seconds after the start, so that it never slows the doctor's first taps. */
export function offerLostRecords(): void {
  setTimeout(() => {
    checkJournal().catch((error) => console.warn('检查操作日志失败', error))
  }, CHECK_DELAY_MS)
}

async function checkJournal(): Promise<void> {
  const days = getJournalDaysToCheck()
  const missing = await findMissingSnapshotRecords(days)
  if (!missing.length) return markJournalChecked()
  const counts = new Map<string, number>()
  for (const { table } of missing) counts.set(table, (counts.get(table) ?? 0) + 1)
  const confirmed = await platform.feedback.ask({
    title: '检测到未写入的数据',
    content: `有 ${missing.length} 条数据可能因程序异常退出未写入数据库：\n${describeCounts([...counts])}\n\n将从本地日志找回，已存在的数据不会被覆盖。`,
    confirm: '立即找回',
    cancel: '稍后处理',
  })
  if (!confirmed) return
  const isDone = await recoverRecords(days, {
    running: '找回中...',
    done: '找回完成',
    recovered: '找回',
    failed: () => '找回失败，可在设置-数据找回中重试',
  })
  // Otherwise the next start offers it again.
  if (isDone) markJournalChecked()
}
