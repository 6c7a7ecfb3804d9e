/** Measures every second and every stored value, which only somebody who looks into a problem needs. */
import { areDebugToolsOn, subscribeToDebugTools } from '@/config/debug-tools'
import { repeatWhileVisible } from '../while-shown'
import { checkStuckOverlays, trackLastTouch } from './freezes'
import { recordStall } from './stalls'
import { measureStorage, rollStorageWindow } from './storage-load'

const TICK_MS = 1_000

function tick(lateMs: number): void {
  recordStall(lateMs)
  rollStorageWindow()
  checkStuckOverlays()
}

/** Answers what ends it. */
function startMeasuring(): () => void {
  const ends = [measureStorage(), trackLastTouch(), repeatWhileVisible(TICK_MS, tick)]
  return () => {
    for (const end of ends) end()
  }
}

export function measureWithDebugTools(): void {
  let stop: (() => void) | undefined
  const follow = () => {
    stop?.()
    stop = areDebugToolsOn() ? startMeasuring() : undefined
  }
  subscribeToDebugTools(follow)
  follow()
}
