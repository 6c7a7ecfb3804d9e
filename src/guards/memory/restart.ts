/*
 * Restarts once `mayLeave` agrees. The reason is logged before the flush, so that this entry is
 * written out too before the page goes away.
 */
import { journal } from '@/database/journal'
import { fileLogger } from '@/logging/file-logger'
import { mayLeave } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'

/** False when the doctor stays with what is unsaved. */
export async function restartApp(reason: object = {}): Promise<boolean> {
  if (!(await mayLeave())) return false
  fileLogger.warn('MEMORY-GUARD', '准备重启 App（先落盘待写数据）', reason)
  journal.drainPending()
  await fileLogger.flushAllAndWait()
  platform.runtime.restart()
  return true
}
