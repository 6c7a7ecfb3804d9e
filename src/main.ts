/*
 * Starts the application in the browser: prepares the platform, mounts the Vue app, shows the
 * first page and then begins the background work. The early steps are awaited one after another,
 * because later ones build on them. The database opens alongside, and its result is awaited only
 * at the end, by the steps that depend on it. Work marked with `void` runs on its own and doesn't
 * hold up the start.
 */
import 'vant/es/popup/style'
import 'vant/es/calendar/style'
import 'vant/es/checkbox/style'
import 'vant/es/circle/style'
import 'vant/es/icon/style'
import 'vant/es/image-preview/style'
import 'vant/es/loading/style'
import 'vant/es/popover/style'
import 'vant/es/progress/style'
import 'vant/es/switch/style'
import './app/style.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { replaceStoredPasswords } from '@/api/stored-passwords'
import App from './app/App.vue'
import { ignoreTapsForFormerContent } from './app/late-double-taps'
import { reportComponentError, watchAppVisibility } from './app/lifecycle'
import { watchLinks } from './app/linked-page'
import { scheduleVacuumFallback, VACUUM_FALLBACK_FIRST_MS } from './app/maintenance'
import { pages } from './app/pages'
import { scheduleRecoveryOffer } from './app/recovery-offer'
import {
  findPageWithLoadingMask,
  getFirstPage,
  preloadPages,
  recordLaunch,
  reduceLogging,
  reportDatabaseOpenFailure,
  requestPersistentStorage,
  storeForOfflineOrWarn,
  trackSystemInfo,
  warnIfClockIsBehind,
  warnIfClocksDiffer,
} from './app/start'
import { showStartErrors, waitForOtherTabToClose } from './app/start-notices'
import { checkVerAndUpdata } from './app/update'
import { getTrustedTime, refreshHostSettings } from './config/host-settings'
import { initAuditLogSystem } from './database/audit/start'
import { prepareDatabase } from './database/ready'
import { restoreWronglyRevertedRowsToUploaded } from './database/upkeep/reverted-rows'
import { startDevices } from './devices/start'
import { installRuntimeGuards } from './guards'
import { getLeakProbeFlags } from './guards/leaks/flags'
import { fileLogger } from './logging/file-logger'
import { HOME_PAGE, registerPages } from './navigation/registry'
import { platform } from './platform'
import { installBrowserPlatform } from './platform/browser'
import { setPageSource } from './platform/browser/navigation'
import { deleteAllDataIfRequested } from './sync/another-server/delete-all-data'
import { installKeyboardHandling } from './widgets/keyboard'

async function start(): Promise<void> {
  showStartErrors()
  // Browsers without URL.parse load this extra module, and the await lets it run before the
  // platform is installed.
  if (!('parse' in URL)) await import('./platform/browser/older-browsers')
  // A second tab would damage the database, so it waits until the first one is closed.
  await waitForOtherTabToClose()
  await installBrowserPlatform()
  // Awaited before prepareDatabase is called below, so that a requested deletion is over by the
  // time this start opens the database.
  await deleteAllDataIfRequested()
  replaceStoredPasswords()

  reduceLogging()
  installRuntimeGuards()
  recordLaunch()

  registerPages(pages)
  setPageSource({ find: findPageWithLoadingMask, home: HOME_PAGE })
  watchLinks()

  const app = createApp(App)
  app.use(createPinia())
  // Set before mounting, so that errors during the first render are reported too.
  app.config.errorHandler = reportComponentError
  app.mount('#app')

  // Opens the database in the background, so that the first page appears at once.
  const isDatabaseReady = prepareDatabase().then(() => true, reportDatabaseOpenFailure)

  await trackSystemInfo()
  await platform.navigation.relaunch(getFirstPage())
  warnIfClockIsBehind()
  watchAppVisibility()
  ignoreTapsForFormerContent()
  installKeyboardHandling()
  if (!getLeakProbeFlags().skipTopWindow) startDevices()
  scheduleVacuumFallback(VACUUM_FALLBACK_FIRST_MS)
  void preloadPages(pages)

  // Expired logs are deleted only after the settings have arrived, because init acts once per
  // start and a later call with a better time would do nothing. Without settings the clock
  // comparison is skipped, but init still runs.
  void refreshHostSettings().then((hostSettings) => {
    if (hostSettings?.time) warnIfClocksDiffer(hostSettings.time)
    return fileLogger.init(getTrustedTime())
  })
  void checkVerAndUpdata()
  // Removes general and data-operation logs of all days, today included, but not the journal. A
  // failure is only logged, so the start goes on.
  await fileLogger.purgeDiagnosticLogs()
  void requestPersistentStorage()
  // Vite's development server has no service worker that could store the application.
  if (import.meta.env.PROD) void storeForOfflineOrWarn()
  // Holds true once the database is open, otherwise whatever reportDatabaseOpenFailure returned,
  // and a falsy value skips these steps. The failure was handled when the promise was created, so
  // awaiting it this late causes no unhandled rejection.
  if (await isDatabaseReady) {
    await restoreWronglyRevertedRowsToUploaded()
    await initAuditLogSystem()
    scheduleRecoveryOffer()
  }
}

// The browser's global reportError, which raises an error event on the window. Only failures of
// awaited or synchronous steps arrive here, not those of calls marked with `void`.
start().catch(reportError)
