import { findBusinessTable } from '@/database/business-tables'
import { findMissingSnapshotRecords, restoreFromLogs } from '@/database/recovery'
import { platform } from '@/platform'

const CHECK_DELAY_MS = 20_000
const JOURNAL_DAYS = 3

/** Some seconds after the start, so that it never slows the doctor's first taps. */
export function offerLostRecords(): void {
  setTimeout(() => {
    checkJournal().catch((error) => console.warn('检查操作日志失败', error))
  }, CHECK_DELAY_MS)
}

async function checkJournal(): Promise<void> {
  const missing = await findMissingSnapshotRecords(JOURNAL_DAYS)
  if (!missing.length) return
  const counts = new Map<string, number>()
  for (const { table } of missing) {
    const kind = findBusinessTable(table)?.label ?? '其他记录'
    counts.set(kind, (counts.get(kind) ?? 0) + 1)
  }
  const lines = [...counts].map(([kind, count]) => `· ${kind}：${count} 条`)
  const confirmed = await platform.feedback.ask({
    title: '检测到未写入的数据',
    content: `有 ${missing.length} 条数据可能因程序异常退出未写入数据库：\n${lines.join('\n')}\n\n将从本地日志找回，已存在的数据不会被覆盖。`,
    confirm: '立即找回',
    cancel: '稍后处理',
  })
  if (confirmed) await recover()
}

async function recover(): Promise<void> {
  const waiting = platform.feedback.wait('找回中...')
  try {
    const { total, recovered, incomplete, skipped, failed } = await restoreFromLogs(JOURNAL_DAYS)
    waiting.close()
    const toCheck = incomplete ? `\n\n其中 ${incomplete} 条表单内容不完整，请打开核对补填` : ''
    await platform.feedback.ask({
      title: '找回完成',
      content: `共处理 ${total} 条\n找回 ${recovered} 条\n跳过 ${skipped} 条\n失败 ${failed} 条${toCheck}`,
      cancel: false,
    })
  } catch (error) {
    console.error('找回失败', error)
    waiting.close()
    platform.feedback.toast({ text: '找回失败，可在设置-数据找回中重试', duration: 3_000 })
  }
}
