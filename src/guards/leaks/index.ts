/** Logs what fills the memory. Counting the operations slows the application, so the counting ends after 20 minutes. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getCurrentPagePath, getPageStack } from '@/navigation/page-stack'
import { readJsHeapInfo, toMB } from '../readings'
import { repeatWhileVisible } from '../repeat-while-visible'
import { startRetentionCensus } from './census'
import { getOperationCounts, startCountingOperations } from './counters'
import { logLeakProbe } from './flags'

const SAMPLE_INTERVAL_MS = 10_000
const COUNTS_LOG_INTERVAL_MS = 30_000
const STALL_CHECK_INTERVAL_MS = 1_000
const STALL_THRESHOLD_MS = 500
const MAX_OPERATION_COUNTING_MS = 20 * 60_000

const MIN_HEAP_GROWTH_MB = 30
const MIN_TIME_SINCE_BASELINE_MS = 60_000
const BASELINE_RESET_DROP_MB = 50

/**
 * The time comes from performance.now(), so only differences between two samples mean anything.
 */
interface HeapSample {
  at: number
  usedMB: number
}

/** Returns the growth since the baseline, or 0 if it isn't worth logging, and the baseline for the next sample. */
export function evaluateHeapGrowth(baseline: HeapSample | undefined, sample: HeapSample) {
  // Without a baseline the growth is 0, and the sample becomes the first baseline.
  const growthMB = sample.usedMB - (baseline?.usedMB ?? sample.usedMB)
  // Needs both enough growth and enough time. From 100 MB, a sample of 130 MB after 60 seconds
  // returns 30 and becomes the new baseline. After 59.999 seconds it returns 0 and the baseline
  // stays at 100 MB, so the growth isn't lost but can be returned for a later sample.
  if (baseline && growthMB >= MIN_HEAP_GROWTH_MB && sample.at - baseline.at >= MIN_TIME_SINCE_BASELINE_MS)
    return { growthMB, baseline: sample }
  // Small drops keep the old baseline, so that ordinary garbage collection doesn't hide slow
  // growth. From 100 MB, a drop to 51 MB keeps it, but a drop to 50 MB makes the sample the new
  // baseline, from which growth is then measured.
  return { growthMB: 0, baseline: baseline && growthMB > -BASELINE_RESET_DROP_MB ? baseline : sample }
}

let heapBaseline: HeapSample | undefined

/**
 * Logs the heap size. Browsers update it only every few minutes, unless they were started with
 * `--enable-precise-memory-info`.
 */
function sampleHeap(): void {
  const heap = readJsHeapInfo()
  const usedMB = heap && toMB(heap.usedBytes)
  const { depth, paths } = getPageStack()
  logLeakProbe('sample', {
    usedMB,
    page: getCurrentPagePath(),
    stackLen: depth,
    stackRoutes: paths.join('|'),
  })
  // Without a heap reading, the page and the stack are still logged above, but the baseline must
  // stay as it is.
  if (usedMB === undefined) return
  const heapGrowth = evaluateHeapGrowth(heapBaseline, { at: performance.now(), usedMB })
  heapBaseline = heapGrowth.baseline
  if (heapGrowth.growthMB)
    logLeakProbe('growth60s', { usedMB, growthMB: heapGrowth.growthMB, page: getCurrentPagePath() })
}

const logOperationCounts = () => logLeakProbe('hooks', { at: Date.now(), out: getOperationCounts() })

export function installLeakProfileProbes(): void {
  // The cleanups form two groups. Those of the counters run after 20 minutes, but the census and
  // the heap samples go on until __stopLeakProbes is called.
  const counterCleanups = [
    startCountingOperations(),
    repeatWhileVisible(COUNTS_LOG_INTERVAL_MS, logOperationCounts),
    repeatWhileVisible(STALL_CHECK_INTERVAL_MS, (lateMs) => {
      // The logged gap is the whole time between two checks: if a check comes 700 ms late, the gap
      // is 1,700 ms.
      if (lateMs > STALL_THRESHOLD_MS) logLeakProbe('longtask', { gap: STALL_CHECK_INTERVAL_MS + lateMs })
    }),
  ]
  const trackerCleanups = [startRetentionCensus(), repeatWhileVisible(SAMPLE_INTERVAL_MS, sampleHeap)]
  const stopCounting = () => {
    // Both the timer and __stopLeakProbes can call this. The first call empties the list with
    // splice, so a second one neither runs the cleanups again nor logs another end.
    if (!counterCleanups.length) return
    for (const cleanUp of counterCleanups.splice(0)) cleanUp()
    // The counts outlive the wrappers, so the final totals can still be logged after the cleanup.
    logOperationCounts()
    logLeakProbe('probe', { msg: 'auto-off after 20min, all wrappers restored' })
  }
  const countingTimer = setTimeout(stopCounting, MAX_OPERATION_COUNTING_MS)
  exposeToConsole({
    __dumpPerfHooks: getOperationCounts,
    __stopLeakProbes() {
      clearTimeout(countingTimer)
      stopCounting()
      for (const cleanUp of trackerCleanups) cleanUp()
    },
  })
}
