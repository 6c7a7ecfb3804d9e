/** What runs when the application comes to the front, goes to the back, or fails outside a page. */
import { maskPersonalData } from '@/common/mask'
import { $toast } from '@/common/toast'
import { journal } from '@/database/journal'
import { resumeDevices } from '@/devices/start'
import { setDictionaryMap } from '@/dictionary/mapping'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { runMaintenance } from './maintenance'

function show(): void {
  setDictionaryMap()
  journal.resume()
  resumeDevices()
}

/** Lines of the journal are flushed last, so that none stays in memory while the device may end us. */
function hide(): void {
  fileLogger.info('APP-LIFE', 'App 进入后台')
  journal.drainPending()
  journal.pause()
  fileLogger.flushAll()
  runMaintenance()
}

export function watchVisibility(): void {
  platform.runtime.onShow(show)
  platform.runtime.onHide(hide)
  show()
}

export function recordComponentError(
  error: unknown,
  component: { $options?: { name?: string; __name?: string } } | null,
  info: string,
): void {
  const name = component?.$options?.name ?? component?.$options?.__name ?? '(unknown-component)'
  console.error(error)
  fileLogger.error(
    'VUE-ERROR',
    maskPersonalData(`${name} :: ${info} :: ${error instanceof Error ? error.stack : String(error)}`),
  )
  // Whoever tapped a button would otherwise see nothing happen.
  $toast('出错了，刚才的操作可能没有完成', 'warning')
}
