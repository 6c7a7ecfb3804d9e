import { $toast } from '@/common/toast'
import { journal } from '@/database/journal'
import { fileLogger } from '@/logging/file-logger'
import { confirmLeaving } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'

/**
 * Restarts the application after storing all data. Returns false if the doctor stays with unsaved changes, or if the
 * device can't store all data.
 */
export async function restartApp(reason: object = {}, beforeRestart = async () => {}): Promise<boolean> {
  if (!(await confirmLeaving())) return false
  platform.events.emit('app:givenUp')
  fileLogger.warn('MEMORY-GUARD', '准备重启 App（先落盘待写数据）', reason)
  journal.drainPending()
  await fileLogger.flushAllAndWait()
  try {
    await platform.storage.flush()
  } catch {
    $toast('有数据还没有保存到设备，请先清理设备空间，再重启', 'warning')
    return false
  }
  await beforeRestart()
  platform.runtime.restart()
  return true
}
