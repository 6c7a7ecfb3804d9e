/** Measures every second and every stored value, which only somebody who looks into a problem needs. */
import { areDebugToolsOn, onDebugToolsChange } from '@/config/debug-tools'
import { whileShown } from '../while-shown'
import { checkStuckOverlays, noteTouches } from './freezes'
import { noteLateness } from './stalls'
import { measureStorage, rollStorageWindow } from './storage-load'

const TICK_MS = 1_000

function tick(lateMs: number): void {
  noteLateness(lateMs)
  rollStorageWindow()
  checkStuckOverlays()
}

/** Answers what ends it. */
function startMeasuring(): () => void {
  const ends = [measureStorage(), noteTouches(), whileShown(TICK_MS, tick)]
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
  onDebugToolsChange(follow)
  follow()
}
