/** What the guards read when they note something down: the same few figures everywhere. */
import { getDataOpStats } from '@/database/journal'
import { getScanStats } from '@/devices/link/scan'
import { fileLogger } from '@/logging/file-logger'
import { platform, type ScriptMemory } from '@/platform'

const BYTES_PER_MB = 1_048_576
/** No application is as small: a browser that says so doesn't tell. */
const LEAST_BYTES = 8 * BYTES_PER_MB

export const toMB = (bytes: number): number => Math.round(bytes / BYTES_PER_MB)

export function readJsHeapInfo(): ScriptMemory | undefined {
  const memory = platform.runtime.scriptMemory()
  return memory && memory.usedBytes >= LEAST_BYTES ? memory : undefined
}

/** Absent where the browser doesn't tell. */
export function heapMB(): { heapMB?: number } {
  const memory = readJsHeapInfo()
  return memory ? { heapMB: toMB(memory.usedBytes) } : {}
}

/** Since the application was opened. */
export const runSec = (): number => Math.round(performance.now() / 1000)

const sum = (counts: Record<string, number>) =>
  Object.values(counts).reduce((total, count) => total + count, 0)

/** What waits to be done. */
export function countPendingWork() {
  const log = fileLogger.getLoggerStats()
  const { pending, dropped } = getDataOpStats()
  return {
    ble: { searches: getScanStats().searches },
    log: { pending: sum(log.pendingLines), dropped: log.droppedBatches },
    journal: { pending, dropped },
  }
}
