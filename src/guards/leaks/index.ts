/** Writes down what fills the memory, for twenty minutes. It slows the application and runs only when asked for. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { getCurrentPagePath, getPageStack } from '@/navigation/page-stack'
import { readJsHeapInfo, toMB } from '../readings'
import { repeatWhileVisible } from '../while-shown'
import { startRetentionCensus } from './census'
import { countOperations, describeOperations } from './counters'
import { logLeakProbe } from './flags'

const SAMPLE_MS = 10_000
const DUMP_MS = 30_000
const TICK_MS = 1_000
const LONG_TASK_MS = 500
const COUNTING_MS = 20 * 60_000

const GROWTH_MB = 30
const GROWTH_MS = 60_000
const RELIEF_MB = 50

interface Baseline {
  at: number
  usedMB: number
}

/** How much has been added since the baseline, when that is worth a line, and the baseline for the next look. */
export function judgeGrowth(baseline: Baseline | undefined, now: Baseline) {
  const growthMB = now.usedMB - (baseline?.usedMB ?? now.usedMB)
  if (baseline && growthMB >= GROWTH_MB && now.at - baseline.at >= GROWTH_MS)
    return { growthMB, baseline: now }
  return { growthMB: 0, baseline: baseline && growthMB > -RELIEF_MB ? baseline : now }
}

let baseline: Baseline | undefined

/** An ordinary browser reads it anew only every few minutes; `--enable-precise-memory-info` makes it exact. */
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
  if (usedMB === undefined) return
  const judged = judgeGrowth(baseline, { at: performance.now(), usedMB })
  baseline = judged.baseline
  if (judged.growthMB)
    logLeakProbe('growth60s', { usedMB, growthMB: judged.growthMB, page: getCurrentPagePath() })
}

const dump = () => logLeakProbe('hooks', { at: Date.now(), out: describeOperations() })

export function installLeakProfileProbes(): void {
  const endCounting = [
    countOperations(),
    repeatWhileVisible(DUMP_MS, dump),
    repeatWhileVisible(TICK_MS, (lateMs) => {
      if (lateMs > LONG_TASK_MS) logLeakProbe('longtask', { gap: TICK_MS + lateMs })
    }),
  ]
  const endWatching = [startRetentionCensus(), repeatWhileVisible(SAMPLE_MS, sampleHeap)]
  const stopCounting = () => {
    if (!endCounting.length) return
    for (const end of endCounting.splice(0)) end()
    dump()
    logLeakProbe('probe', { msg: 'auto-off after 20min, all wrappers restored' })
  }
  const autoOff = setTimeout(stopCounting, COUNTING_MS)
  exposeToConsole({
    __dumpPerfHooks: describeOperations,
    __stopLeakProbes() {
      clearTimeout(autoOff)
      stopCounting()
      for (const end of endWatching) end()
    },
  })
}
