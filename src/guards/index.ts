/** What watches over the running application, and what stands between it and the device. */
import { areDebugToolsOn, onDebugToolsChange } from '@/config/debug-tools'
import { installSqliteGuard } from '@/database/health/guard'
import { initInterceptor, installNavigateToHardCap, installRelaunchBack } from '@/navigation/stack-rules'
import { guardMoves } from '@/navigation/unsaved-changes'
import { installConsoleGuard } from './console'
import { checkStuckOverlays, noteTouches } from './freezes'
import { installUiResponseHeartbeat } from './heartbeat'
import { getLeakProbeFlags } from './leaks/flags'
import { installAppMemoryPressureGuard } from './memory/guard'
import { installOverlayGuard } from './overlays'
import { noteLateness } from './stalls'
import { measureStorage } from './storage-load'
import { recordUncaughtErrors } from './uncaught'
import { whileShown } from './while-shown'

const TICK_MS = 1_000

/** Of several around one service the later one hears a call first. */
const GUARDS = [
  installConsoleGuard,
  recordUncaughtErrors,
  installSqliteGuard,
  guardMoves,
  installNavigateToHardCap,
  installRelaunchBack,
  initInterceptor,
  installOverlayGuard,
  installUiResponseHeartbeat,
  installAppMemoryPressureGuard,
  followDebugTools,
  huntLeaks,
]

/** These measure every second and every stored value, which only somebody who looks into a problem needs. */
function startMeasuring(): () => void {
  const ends = [
    measureStorage(),
    noteTouches(),
    whileShown(TICK_MS, (lateMs) => {
      noteLateness(lateMs)
      checkStuckOverlays()
    }),
  ]
  return () => {
    for (const end of ends) end()
  }
}

function followDebugTools(): void {
  let stop: (() => void) | undefined
  const follow = () => {
    stop?.()
    stop = areDebugToolsOn() ? startMeasuring() : undefined
  }
  onDebugToolsChange(follow)
  follow()
}

/** Few ever need it, so nobody else loads it. */
async function huntLeaks(): Promise<void> {
  if (getLeakProbeFlags().profileHooks) (await import('./leaks')).installLeakProfileProbes()
}

export function installGuards(): void {
  for (const install of GUARDS) void install()
}
