/** Values that the guards add to their log entries. */
import { getDataOpStats } from '@/database/journal'
import { getScanStats } from '@/devices/connection/scan'
import { fileLogger } from '@/logging/file-logger'
import { platform, type ScriptMemory } from '@/platform'

const BYTES_PER_MB = 1_048_576
/** A browser that reports less doesn't reveal the real memory usage. */
const MIN_PLAUSIBLE_HEAP_BYTES = 8 * BYTES_PER_MB

export const toMB = (bytes: number): number => Math.round(bytes / BYTES_PER_MB)

export function readJsHeapInfo(): ScriptMemory | undefined {
  const memory = platform.runtime.scriptMemory()
  return memory && memory.usedBytes >= MIN_PLAUSIBLE_HEAP_BYTES ? memory : undefined
}

/** Returns an empty object if the browser doesn't report its memory usage. */
export function readHeapMB(): { heapMB?: number } {
  const memory = readJsHeapInfo()
  return memory ? { heapMB: toMB(memory.usedBytes) } : {}
}

/** Seconds since the application was opened. */
export const getSecondsSinceStart = (): number => Math.round(performance.now() / 1000)

const sumCounts = (counts: Record<string, number>) =>
  Object.values(counts).reduce((total, count) => total + count, 0)

export function countPendingWork() {
  const logStats = fileLogger.getLoggerStats()
  const { pending, dropped } = getDataOpStats()
  return {
    ble: { searches: getScanStats().searches },
    log: { pending: sumCounts(logStats.pendingLines), dropped: logStats.droppedBatches },
    journal: { pending, dropped },
  }
}
