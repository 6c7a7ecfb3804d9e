/** Whether something is under way that a restart would cut short: what the server has done, nobody here would know. */
import { type HttpService, platform } from '@/platform'
import { type Around, wrap } from '@/platform/wrap'
import { syncProgress } from '@/sync/progress'
import { openOverlays } from './overlays'

let requests = 0

const countRequest: Around<HttpService['request']> = (request, ...args) => {
  requests++
  return request(...args).finally(() => {
    requests--
  })
}

export const isAtWork = (): boolean =>
  requests > 0 || syncProgress.running || openOverlays().some(({ kind }) => kind === 'waiting')

export function watchRequests(): void {
  wrap(platform.http, 'request', countRequest)
}
