import { getJournalDaysToCheck, markJournalChecked } from '@/database/health/file-check'
import { findMissingSnapshotRecords } from '@/database/recovery'
import { formatRecordCounts, recoverRecords } from '@/modules/settings/recover-records'
import { platform } from '@/platform'

const RECOVERY_OFFER_DELAY_MS = 20_000

/**
 * Searches the journal for lost records, and offers to recover them. Waits 20 seconds, so that the search doesn't slow
 * the doctor's first taps.
 */
export function scheduleRecoveryOffer(): void {
  setTimeout(() => {
    offerRecovery().catch((error) => console.warn('检查操作日志失败', error))
  }, RECOVERY_OFFER_DELAY_MS)
}

async function offerRecovery(): Promise<void> {
  const journalDays = getJournalDaysToCheck()
  const missingRecords = await findMissingSnapshotRecords(journalDays)
  if (!missingRecords.length) return markJournalChecked()
  const countByTable = new Map<string, number>()
  for (const { table } of missingRecords) countByTable.set(table, (countByTable.get(table) ?? 0) + 1)
  const shouldRecover = await platform.feedback.ask({
    title: '检测到未写入的数据',
    content: `有 ${missingRecords.length} 条数据可能因程序异常退出未写入数据库：\n${formatRecordCounts([...countByTable])}\n\n将从本地日志找回，已存在的数据不会被覆盖。`,
    confirm: '立即找回',
    cancel: '稍后处理',
  })
  if (!shouldRecover) return
  const isRecovered = await recoverRecords(journalDays, {
    running: '找回中...',
    done: '找回完成',
    recovered: '找回',
    failed: () => '找回失败，可在设置-数据找回中重试',
  })
  // After a failure, the next start offers the recovery again.
  if (isRecovered) markJournalChecked()
}
