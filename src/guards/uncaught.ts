/** Saves uncaught errors in the log and in the database, for later analysis. */
import { errorText } from '@/common/errors'
import { maskPersonalData } from '@/common/mask'
import { addModel } from '@/database/connection'
import { waitForSqliteReady } from '@/database/readiness'
import { fileLogger } from '@/logging/file-logger'
import { logGovernor } from '@/logging/governor'
import { getCurrentPagePath } from '@/navigation/page-stack'

const MAX_MESSAGE_LENGTH = 5_000
const MAX_STACK_LENGTH = 2_000

export async function logError(type: 'app_error' | 'promise_reject', error: unknown): Promise<void> {
  const message = maskPersonalData(errorText(error))
  const stack = maskPersonalData((error instanceof Error && error.stack) || '')
  const tag = type === 'app_error' ? 'APP-ERROR' : 'APP-PROMISE'
  fileLogger.error(tag, [message, stack].filter(Boolean).join('\n'))
  // Saves only some of the errors that repeat all the time, because they would delay the saving of records.
  if (!logGovernor.admit({ channel: 'file', level: 'error', key: [type, message] })) return
  const errorLogRow = {
    error_type: type,
    error_message: message.slice(0, MAX_MESSAGE_LENGTH),
    stack_trace: stack.slice(0, MAX_STACK_LENGTH),
    page_route: getCurrentPagePath(),
    device_info: '',
    create_time: new Date().toISOString(),
  }
  // Ignores failures, because each would cause another uncaught error.
  await waitForSqliteReady()
    .then(() => addModel('systemErrorLog', errorLogRow))
    .catch(() => {})
}

export function recordUncaughtErrors(): void {
  addEventListener('error', (event) => void logError('app_error', event.error ?? event.message))
  addEventListener('unhandledrejection', (event) => void logError('promise_reject', event.reason))
}
