/** Provides information about device and version, and reports when the application is shown or hidden. */
import { version, versionCode } from '../../../package.json'
import { createEventEmitter } from '../event-emitter'
import type { RuntimeService, ScriptMemory, StorageService, SystemInfo } from '../index'
import { keepAwake, scheduleWakeLockUpdate } from './keep-awake'

/** Properties that some browsers have, but TypeScript's library lacks. */
interface DeviceHints {
  userAgentData?: {
    platform: string
    getHighEntropyValues(names: string[]): Promise<{ model?: string; platformVersion?: string }>
  }
  connection?: { type?: string }
}

const extendedNavigator: Navigator & DeviceHints = navigator

interface MemoryInfo {
  memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number }
}

/**
 * Returns undefined in browsers without `performance.memory`, so callers must expect that no
 * figures exist.
 */
function getScriptMemory(): ScriptMemory | undefined {
  const { memory }: MemoryInfo = performance as Performance & MemoryInfo
  return memory && { usedBytes: memory.usedJSHeapSize, limitBytes: memory.jsHeapSizeLimit }
}

function getOrCreateDeviceId(storage: StorageService): string {
  const storedId = storage.get('deviceId')
  // An empty or non-text value counts as missing and is overwritten, so the ID stays the same for
  // as long as the storage keeps it.
  if (typeof storedId === 'string' && storedId) return storedId
  const id = crypto.randomUUID()
  storage.set('deviceId', id)
  return id
}

/**
 * Scripts can't read `env()` values directly, so this lets the browser apply them as padding to a
 * hidden element and reads the computed result.
 */
function measureSafeAreaInsets() {
  const probeElement = document.createElement('div')
  probeElement.style.cssText =
    'position:fixed;visibility:hidden;padding:env(safe-area-inset-top) 0 env(safe-area-inset-bottom)'
  // Read before the element is removed, because computed styles are live and a detached element
  // has none.
  document.documentElement.append(probeElement)
  const { paddingTop, paddingBottom } = getComputedStyle(probeElement)
  // Computed padding is text such as `47px`, which gives 47. Text without a number gives NaN,
  // which becomes 0.
  const insets = { top: Number.parseFloat(paddingTop) || 0, bottom: Number.parseFloat(paddingBottom) || 0 }
  probeElement.remove()
  return insets
}

/**
 * Model and version of the device, or undefined if the browser refuses. Read only once: otherwise lists would measure
 * their rows after a resize before they know the new width of the window.
 */
const platformDetailsPromise = extendedNavigator.userAgentData
  ?.getHighEntropyValues(['model', 'platformVersion'])
  .catch(() => undefined)

async function readSystemInfo(storage: StorageService): Promise<SystemInfo> {
  const platformName = extendedNavigator.userAgentData?.platform ?? ''
  const platformDetails = await platformDetailsPromise
  // Uses `||` instead of `??`, because browsers report an empty model on desktop computers. With
  // model '' and platform 'Windows', the result is 'Windows'; without either, it is 'web'.
  const model = platformDetails?.model || platformName || 'web'
  return {
    platform: platformName.toLowerCase() || 'web',
    brand: platformName || 'web',
    model,
    deviceModel: model,
    deviceId: getOrCreateDeviceId(storage),
    system: platformDetails
      ? `${platformName} ${platformDetails.platformVersion ?? ''}`.trim()
      : navigator.userAgent,
    version,
    windowWidth: innerWidth,
    windowHeight: innerHeight,
    safeAreaInsets: measureSafeAreaInsets(),
  }
}

/**
 * Other connection types, such as `ethernet`, and browsers that don't report a type give
 * 'unknown', which therefore doesn't mean offline.
 */
function getNetworkType(): ReturnType<RuntimeService['networkType']> {
  if (!navigator.onLine) return 'none'
  const type = extendedNavigator.connection?.type
  return type === 'wifi' || type === 'cellular' ? type : 'unknown'
}

export function createRuntime(storage: StorageService): RuntimeService {
  const visibilityEvents = createEventEmitter<{ show: undefined; hide: undefined }>()
  // The state last reported to listeners. Several browser events can announce the same change, and
  // comparing with this value lets only the first one through, so `show` and `hide` alternate.
  let isVisible = document.visibilityState === 'visible'

  function updateVisibility(): void {
    const isVisibleNow = document.visibilityState === 'visible'
    if (isVisibleNow === isVisible) return
    isVisible = isVisibleNow
    visibilityEvents.emit(isVisibleNow ? 'show' : 'hide')
  }
  document.addEventListener('visibilitychange', updateVisibility)
  // A page that returns from the browser's back/forward cache fires this event. `pagehide` has set
  // the state to hidden, so `show` is then reported again.
  addEventListener('pageshow', updateVisibility)
  // Doesn't use `updateVisibility`, because the document can still count as visible while the page
  // is being left.
  addEventListener('pagehide', () => {
    if (isVisible) visibilityEvents.emit('hide')
    isVisible = false
  })

  // Browsers release the wake lock whenever the page is hidden.
  visibilityEvents.on('show', scheduleWakeLockUpdate)

  // Set just before a confirmed restart reloads the page, so that the `beforeunload` listeners
  // don't ask again.
  let isClosingConfirmed = false

  return {
    systemInfo: () => readSystemInfo(storage),
    versionName: version,
    versionCode,
    scriptMemory: getScriptMemory,
    isShown: () => isVisible,
    onShow: (listener) => visibilityEvents.on('show', listener),
    onHide: (listener) => visibilityEvents.on('hide', listener),
    onResize(listener) {
      addEventListener('resize', listener)
      return () => removeEventListener('resize', listener)
    },
    networkType: getNetworkType,
    keepAwake,
    // `isNeeded` is called at the moment of closing, so its answer can change while the listener
    // stays registered. The returned function removes the listener.
    askBeforeClosing(isNeeded) {
      const onBeforeUnload = (event: BeforeUnloadEvent) => {
        // Up to Chromium 118, `preventDefault` alone doesn't make the browser ask.
        if (!isClosingConfirmed && isNeeded()) event.returnValue = true
      }
      addEventListener('beforeunload', onBeforeUnload)
      return () => removeEventListener('beforeunload', onBeforeUnload)
    },
    restart(isConfirmed = false) {
      // Sets the flag only after the storage has been written, so that closing the page in the
      // meantime still asks.
      const reload = () => {
        isClosingConfirmed = isConfirmed
        location.reload()
      }
      // Reloads even if writing fails, because otherwise a storage error would make a restart
      // impossible.
      storage.flush().then(reload, reload)
    },
    copy: (text) => navigator.clipboard.writeText(text),
  }
}
