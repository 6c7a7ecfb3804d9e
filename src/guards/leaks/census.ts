/** Tracks closed pages. If the browser doesn't free one after a while, other code still has a reference to it. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getPageStack } from '@/navigation/page-stack'
import { countGuardedPages } from '@/navigation/unsaved-changes'
import { type EventsService, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'
import { repeatWhileVisible } from '../while-shown'
import { attachPayload, getCanaryState } from './canary'
import { logLeakProbe } from './flags'

const TICK_MS = 5_000
/** An unchanged census is logged only every sixth time. */
const UNCHANGED_LOG_INTERVAL = 6

const closedObjects: { tag: string; held: WeakRef<object> }[] = []
const listenerCounts: Record<string, number> = {}

const countListeners: MethodWrapper<EventsService['on']> = (on, name, listener) => {
  const stop = on(name, listener)
  let isActive = true
  listenerCounts[name] = (listenerCounts[name] ?? 0) + 1
  return () => {
    if (isActive) listenerCounts[name]!--
    isActive = false
    stop()
  }
}

const countByTag = (entries: typeof closedObjects) => {
  const counts: Record<string, number> = {}
  for (const { tag } of entries) counts[tag] = (counts[tag] ?? 0) + 1
  return counts
}

function takeRetentionCensus() {
  const remainingObjects = closedObjects.filter(({ held }) => held.deref())
  return {
    total: closedObjects.length,
    alive: remainingObjects.length,
    aliveByTag: countByTag(remainingObjects),
    registeredByTag: countByTag(closedObjects),
    listeners: { ...listenerCounts },
    guardedPages: countGuardedPages(),
    canary: getCanaryState(),
    stackLen: getPageStack().depth,
  }
}

/** Returns the function that stops the tracking. */
export function startRetentionCensus(): () => void {
  const stopCounting = wrapMethod(platform.events, 'on', countListeners)
  const stopTracking = platform.events.on('pageClosed', ({ instance, page }) => {
    closedObjects.push({ tag: page.route, held: new WeakRef(instance) })
    closedObjects.push({ tag: `${page.route} data`, held: new WeakRef(page.query) })
    attachPayload(instance, page.query)
  })
  let previousText = ''
  let tick = 0
  const stopTicking = repeatWhileVisible(TICK_MS, () => {
    const census = takeRetentionCensus()
    const text = JSON.stringify(census)
    if (text !== previousText || tick % UNCHANGED_LOG_INTERVAL === 0) logLeakProbe('census', census)
    previousText = text
    tick++
  })
  exposeToConsole({ __retentionCensus: takeRetentionCensus })
  return () => {
    stopCounting?.()
    stopTracking()
    stopTicking()
  }
}
