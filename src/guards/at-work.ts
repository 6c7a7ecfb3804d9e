/**
 * Whether something is under way that a restart would cut short, and that would fail without its database: the server may
 * have done it, and nobody here would know.
 */
import { type HttpService, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'
import { syncProgress } from '@/sync/progress'
import { getOpenOverlays } from './overlays'

let sending = 0

const countSending: MethodWrapper<HttpService['request']> = (send, request) => {
  if ((request.method ?? 'GET') === 'GET') return send(request)
  sending++
  return send(request).finally(() => {
    sending--
  })
}

let longWorks = 0

/** For work of minutes, whoever looks on: the screen stays on until it is done. */
export async function runLongTask<Result>(work: () => Promise<Result>): Promise<Result> {
  const { runtime } = platform
  const stopAsking = runtime.askBeforeClosing(() => true)
  const letSleep = runtime.keepAwake()
  longWorks++
  try {
    return await work()
  } finally {
    stopAsking()
    letSleep()
    longWorks--
  }
}

export const isAppBusy = (): boolean =>
  sending > 0 ||
  longWorks > 0 ||
  syncProgress.running ||
  getOpenOverlays().some(({ kind }) => kind === 'waiting')

export function trackWriteRequests(): void {
  wrapMethod(platform.http, 'request', countSending)
}
