/** Measures stalls and storage accesses while the debugging tools are on. */
import { areDebugToolsOn, subscribeToDebugTools } from '@/config/debug-tools'
import { repeatWhileVisible } from '../repeat-while-visible'
import { recordStall } from './stalls'
import { rollStorageWindow, startMeasuringStorage } from './storage-load'
import { checkStuckOverlays, trackLastTouch } from './stuck-overlays'

const TICK_MS = 1_000

/**
 * The order matters: a stall record includes the slowest storage keys of the current window, and
 * rolling the window first could clear them.
 */
function checkForFreezes(lateMs: number): void {
  recordStall(lateMs)
  rollStorageWindow()
  checkStuckOverlays()
}

/** Returns the function that stops the measuring. */
function startMeasuring(): () => void {
  const cleanups = [startMeasuringStorage(), trackLastTouch(), repeatWhileVisible(TICK_MS, checkForFreezes)]
  return () => {
    for (const cleanUp of cleanups) cleanUp()
  }
}

export function measureWhileDebugging(): void {
  let stopMeasuring: (() => void) | undefined
  const startOrStopMeasuring = () => {
    // Stops the previous measuring first, because a second start would otherwise wrap the storage
    // methods again and run a second timer.
    stopMeasuring?.()
    stopMeasuring = areDebugToolsOn() ? startMeasuring() : undefined
  }
  subscribeToDebugTools(startOrStopMeasuring)
  // Covers the case that the tools are already on when this is installed.
  startOrStopMeasuring()
}
