/** Tracks closed pages. If the browser doesn't free one after a while, other code still has a reference to it. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getPageStack } from '@/navigation/page-stack'
import { countGuardedPages } from '@/navigation/unsaved-changes'
import { type EventsService, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap-method'
import { repeatWhileVisible } from '../repeat-while-visible'
import { attachPayload, getPayloadState } from './canary'
import { logLeakProbe } from './flags'

const CENSUS_INTERVAL_MS = 5_000
/** An unchanged census is logged only every sixth time. */
const UNCHANGED_CENSUS_LOG_INTERVAL = 6

/** The component instances and the parameters of closed pages. */
const closedPageObjects: { tag: string; held: WeakRef<object> }[] = []
/**
 * The number of active listeners by event name. Listeners that were added before the census
 * started are not included.
 */
const listenerCounts: Record<string, number> = {}

/**
 * Passes the registration on, and returns a remove function that also lowers the count. The count
 * is therefore right only if the listener is removed with that function.
 */
const countListeners: MethodWrapper<EventsService['on']> = (on, name, listener) => {
  const removeListener = on(name, listener)
  let isListenerActive = true
  listenerCounts[name] = (listenerCounts[name] ?? 0) + 1
  return () => {
    // Calling the remove function twice must not lower the count twice, so only the first call
    // changes it.
    if (isListenerActive) listenerCounts[name]!--
    isListenerActive = false
    removeListener()
  }
}

const countByTag = (entries: typeof closedPageObjects) => {
  const counts: Record<string, number> = {}
  for (const { tag } of entries) counts[tag] = (counts[tag] ?? 0) + 1
  return counts
}

/**
 * Entries are never taken off the list, so "total" only grows, while "alive" falls as the browser
 * frees objects. An object that was closed a moment ago normally still counts as alive. A tag is
 * suspicious if its number in "aliveByTag" keeps rising along with the one in "registeredByTag".
 */
function takeRetentionCensus() {
  const remainingObjects = closedPageObjects.filter(({ held }) => held.deref())
  return {
    total: closedPageObjects.length,
    alive: remainingObjects.length,
    aliveByTag: countByTag(remainingObjects),
    registeredByTag: countByTag(closedPageObjects),
    listeners: { ...listenerCounts },
    guardedPages: countGuardedPages(),
    canary: getPayloadState(),
    stackLen: getPageStack().depth,
  }
}

/** Regularly logs which closed pages are still in memory. Returns the function that stops it. */
export function startRetentionCensus(): () => void {
  // Must come before the registration below, which is therefore counted as a listener of
  // "pageClosed" too.
  const stopCountingListeners = wrapMethod(platform.events, 'on', countListeners)
  const stopTrackingPages = platform.events.on('pageClosed', ({ instance, page }) => {
    // Each closed page adds two entries, such as "list" and "list data", to show which of the two
    // objects stays in memory. The references are weak, because a normal one would itself keep the
    // page from being freed.
    closedPageObjects.push({ tag: page.route, held: new WeakRef(instance) })
    closedPageObjects.push({ tag: `${page.route} data`, held: new WeakRef(page.query) })
    attachPayload(instance, page.query)
  })
  let previousCensusText = ''
  let censusCount = 0
  const stopCensus = repeatWhileVisible(CENSUS_INTERVAL_MS, () => {
    const census = takeRetentionCensus()
    const censusText = JSON.stringify(census)
    // The first census is logged in any case, since no census has an empty text. The counter
    // includes the censuses that were not logged, so an unchanged one is logged at 0, 6, 12 and so
    // on, about every 30 seconds while the application is visible.
    if (censusText !== previousCensusText || censusCount % UNCHANGED_CENSUS_LOG_INTERVAL === 0)
      logLeakProbe('census', census)
    previousCensusText = censusText
    censusCount++
  })
  exposeToConsole({ __retentionCensus: takeRetentionCensus })
  return () => {
    stopCountingListeners?.()
    stopTrackingPages()
    stopCensus()
  }
}
