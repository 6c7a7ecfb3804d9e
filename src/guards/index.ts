/** What watches over the running application, and what stands between it and the device. */
import { installSqliteGuard } from '@/database/health/guard'
import { initInterceptor, installNavigateToHardCap, installRelaunchBack } from '@/navigation/stack-rules'
import { installNavigationGuards } from '@/navigation/unsaved-changes'
import { trackWriteRequests } from './at-work'
import { installConsoleGuard } from './console'
import { installUiResponseHeartbeat } from './heartbeat'
import { getLeakProbeFlags } from './leaks/flags'
import { measureWithDebugTools } from './measuring'
import { installAppMemoryPressureGuard } from './memory/guard'
import { installOverlayGuard } from './overlays'
import { recordUncaughtErrors } from './uncaught'

/** Of several around one service the later one hears a call first. */
const GUARDS = [
  installConsoleGuard,
  recordUncaughtErrors,
  installSqliteGuard,
  installNavigationGuards,
  installNavigateToHardCap,
  installRelaunchBack,
  initInterceptor,
  installOverlayGuard,
  trackWriteRequests,
  installUiResponseHeartbeat,
  installAppMemoryPressureGuard,
  measureWithDebugTools,
  huntLeaks,
]

/** Few ever need it, so nobody else loads it. */
async function huntLeaks(): Promise<void> {
  if (getLeakProbeFlags().profileHooks) (await import('./leaks')).installLeakProfileProbes()
}

export function installGuards(): void {
  for (const install of GUARDS) void install()
}
