/** Installs the functions that monitor the application, or that wrap methods of the platform. */
import { installSqliteGuard } from '@/database/health/guard'
import { initInterceptor, installNavigateToHardCap, installRelaunchBack } from '@/navigation/stack-rules'
import { installNavigationGuards } from '@/navigation/unsaved-changes'
import { trackWriteRequests } from './app-busy'
import { installConsoleGuard } from './console'
import { installUiResponseHeartbeat } from './heartbeat'
import { getLeakProbeFlags } from './leaks/flags'
import { measureWhileDebugging } from './measuring'
import { installAppMemoryPressureGuard } from './memory/guard'
import { installOverlayGuard } from './overlays'
import { recordUncaughtErrors } from './uncaught'

/** If several guards wrap the same method, the last one is called first. */
const GUARD_INSTALLERS = [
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
  measureWhileDebugging,
  installLeakProbes,
]

/** Loads the probes on demand, because few devices ever need them. */
async function installLeakProbes(): Promise<void> {
  if (getLeakProbeFlags().profileHooks) (await import('./leaks')).installLeakProfileProbes()
}

export function installRuntimeGuards(): void {
  for (const install of GUARD_INSTALLERS) void install()
}
