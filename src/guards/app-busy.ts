/**
 * Detects work that a restart or a locked database would interrupt. After an interrupted upload, for example, this
 * device wouldn't know that the server has the record.
 */
import { type HttpService, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'
import { syncProgress } from '@/sync/progress'
import { getOpenOverlays } from './overlays'

let writeRequestCount = 0

const countWriteRequest: MethodWrapper<HttpService['request']> = (send, request) => {
  if ((request.method ?? 'GET') === 'GET') return send(request)
  writeRequestCount++
  return send(request).finally(() => {
    writeRequestCount--
  })
}

let longTaskCount = 0

/** Runs work that takes minutes. Keeps the screen on, and warns the doctor before the application is closed. */
export async function runLongTask<Result>(work: () => Promise<Result>): Promise<Result> {
  const { runtime } = platform
  const stopAsking = runtime.askBeforeClosing(() => true)
  const allowSleep = runtime.keepAwake()
  longTaskCount++
  try {
    return await work()
  } finally {
    stopAsking()
    allowSleep()
    longTaskCount--
  }
}

export const isAppBusy = (): boolean =>
  writeRequestCount > 0 ||
  longTaskCount > 0 ||
  syncProgress.running ||
  getOpenOverlays().some(({ kind }) => kind === 'waiting')

export function trackWriteRequests(): void {
  wrapMethod(platform.http, 'request', countWriteRequest)
}
