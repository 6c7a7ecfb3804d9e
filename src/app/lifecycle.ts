/** Resumes and pauses background work when the application is shown or hidden, and logs component errors. */
import { maskPersonalData } from '@/common/mask'
import { $toast } from '@/common/toast'
import { journal } from '@/database/journal'
import { resumeDevices } from '@/devices/start'
import { setDictionaryMap } from '@/dictionary/mapping'
import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { vacuumWhileHidden } from './maintenance'

function onAppShown(): void {
  setDictionaryMap()
  journal.resume()
  resumeDevices()
}

/** Writes the journal and the logs to their files at once, because the device may close a hidden application. */
function onAppHidden(): void {
  fileLogger.info('APP-LIFE', 'App 进入后台')
  journal.drainPending()
  journal.pause()
  fileLogger.flushAll()
  vacuumWhileHidden()
}

export function watchAppVisibility(): void {
  platform.runtime.onShow(onAppShown)
  platform.runtime.onHide(onAppHidden)
  onAppShown()
}

export function reportComponentError(
  error: unknown,
  component: { $options?: { name?: string; __name?: string } } | null,
  errorSource: string,
): void {
  const componentName = component?.$options?.name ?? component?.$options?.__name ?? '(unknown-component)'
  console.error(error)
  fileLogger.error(
    'VUE-ERROR',
    maskPersonalData(
      `${componentName} :: ${errorSource} :: ${error instanceof Error ? error.stack : String(error)}`,
    ),
  )
  // Tells the doctor, because the tapped button would otherwise seem to do nothing.
  $toast('出错了，刚才的操作可能没有完成', 'warning')
}
