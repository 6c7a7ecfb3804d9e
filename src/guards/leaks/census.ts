/** Follows closed pages: one that is still there a while after the browser has cleaned up is held by somebody. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getPageStack } from '@/navigation/page-stack'
import { countGuardedPages } from '@/navigation/unsaved-changes'
import { type EventsService, platform } from '@/platform'
import { type MethodWrapper, wrapMethod } from '@/platform/wrap'
import { repeatWhileVisible } from '../while-shown'
import { attachPayload, getCanaryState } from './canary'
import { logLeakProbe } from './flags'

const TICK_MS = 5_000
/** It is written when something has changed, or else this seldom. */
const WRITE_EVERY = 6

const closed: { tag: string; held: WeakRef<object> }[] = []
const listeners: Record<string, number> = {}

const countListeners: MethodWrapper<EventsService['on']> = (on, name, listener) => {
  const stop = on(name, listener)
  let isOn = true
  listeners[name] = (listeners[name] ?? 0) + 1
  return () => {
    if (isOn) listeners[name]!--
    isOn = false
    stop()
  }
}

const countByTag = (entries: typeof closed) => {
  const counts: Record<string, number> = {}
  for (const { tag } of entries) counts[tag] = (counts[tag] ?? 0) + 1
  return counts
}

function takeRetentionCensus() {
  const alive = closed.filter(({ held }) => held.deref())
  return {
    total: closed.length,
    alive: alive.length,
    aliveByTag: countByTag(alive),
    registeredByTag: countByTag(closed),
    listeners: { ...listeners },
    guardedPages: countGuardedPages(),
    canary: getCanaryState(),
    stackLen: getPageStack().depth,
  }
}

/** Answers what ends it. */
export function startRetentionCensus(): () => void {
  const stopCounting = wrapMethod(platform.events, 'on', countListeners)
  const stopFollowing = platform.events.on('pageClosed', ({ instance, page }) => {
    closed.push({ tag: page.route, held: new WeakRef(instance) })
    closed.push({ tag: `${page.route} data`, held: new WeakRef(page.query) })
    attachPayload(instance, page.query)
  })
  let before = ''
  let tick = 0
  const stopTicking = repeatWhileVisible(TICK_MS, () => {
    const census = takeRetentionCensus()
    const text = JSON.stringify(census)
    if (text !== before || tick % WRITE_EVERY === 0) logLeakProbe('census', census)
    before = text
    tick++
  })
  exposeToConsole({ __retentionCensus: takeRetentionCensus })
  return () => {
    stopCounting?.()
    stopFollowing()
    stopTicking()
  }
}
