/** The running application: what it runs on, its version, and when the person looks at it. */
import { version, versionCode } from '../../../package.json'
import { createEventEmitter } from '../events'
import type { RuntimeService, ScriptMemory, StorageService, SystemInfo } from '../index'
import { keepAwake, renewWakeLock } from './keep-awake'

/** What some browsers tell about the device and TypeScript's library doesn't know yet. */
interface DeviceHints {
  userAgentData?: {
    platform: string
    getHighEntropyValues(names: string[]): Promise<{ model?: string; platformVersion?: string }>
  }
  connection?: { type?: string }
}

const device: Navigator & DeviceHints = navigator

interface MemoryFigures {
  memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number }
}

function scriptMemory(): ScriptMemory | undefined {
  const { memory }: MemoryFigures = performance as Performance & MemoryFigures
  return memory && { usedBytes: memory.usedJSHeapSize, limitBytes: memory.jsHeapSizeLimit }
}

function deviceId(storage: StorageService): string {
  const known = storage.get('deviceId')
  if (typeof known === 'string' && known) return known
  const id = crypto.randomUUID()
  storage.set('deviceId', id)
  return id
}

function safeAreaInsets() {
  const probe = document.createElement('div')
  probe.style.cssText =
    'position:fixed;visibility:hidden;padding:env(safe-area-inset-top) 0 env(safe-area-inset-bottom)'
  document.documentElement.append(probe)
  const { paddingTop, paddingBottom } = getComputedStyle(probe)
  const insets = { top: Number.parseFloat(paddingTop) || 0, bottom: Number.parseFloat(paddingBottom) || 0 }
  probe.remove()
  return insets
}

async function systemInfo(storage: StorageService): Promise<SystemInfo> {
  const platform = device.userAgentData?.platform ?? ''
  // A browser may refuse to tell, and the application starts all the same.
  const details = await device.userAgentData
    ?.getHighEntropyValues(['model', 'platformVersion'])
    .catch(() => undefined)
  const model = details?.model || platform || 'web'
  return {
    platform: platform.toLowerCase() || 'web',
    brand: platform || 'web',
    model,
    deviceModel: model,
    deviceId: deviceId(storage),
    system: details ? `${platform} ${details.platformVersion ?? ''}`.trim() : navigator.userAgent,
    version,
    windowWidth: innerWidth,
    windowHeight: innerHeight,
    safeAreaInsets: safeAreaInsets(),
  }
}

function networkType(): ReturnType<RuntimeService['networkType']> {
  if (!navigator.onLine) return 'none'
  const type = device.connection?.type
  return type === 'wifi' || type === 'cellular' ? type : 'unknown'
}

export function createRuntime(storage: StorageService): RuntimeService {
  const changes = createEventEmitter<{ show: undefined; hide: undefined }>()
  let visible = document.visibilityState === 'visible'

  function look(): void {
    const now = document.visibilityState === 'visible'
    if (now === visible) return
    visible = now
    changes.emit(now ? 'show' : 'hide')
  }
  document.addEventListener('visibilitychange', look)
  addEventListener('pageshow', look)
  addEventListener('pagehide', () => {
    if (visible) changes.emit('hide')
    visible = false
  })

  // The browser drops the lock whenever the page is hidden.
  changes.on('show', renewWakeLock)

  let isEndConfirmed = false

  return {
    systemInfo: () => systemInfo(storage),
    versionName: version,
    versionCode,
    scriptMemory,
    isShown: () => visible,
    onShow: (listener) => changes.on('show', listener),
    onHide: (listener) => changes.on('hide', listener),
    onResize(listener) {
      addEventListener('resize', listener)
      return () => removeEventListener('resize', listener)
    },
    networkType,
    keepAwake,
    askBeforeClosing(isNeeded) {
      const ask = (event: BeforeUnloadEvent) => {
        // Up to Chromium 118 `preventDefault` alone asks nobody.
        if (!isEndConfirmed && isNeeded()) event.returnValue = true
      }
      addEventListener('beforeunload', ask)
      return () => removeEventListener('beforeunload', ask)
    },
    restart(isConfirmed = false) {
      const reload = () => {
        isEndConfirmed = isConfirmed
        location.reload()
      }
      storage.flush().then(reload, reload)
    },
    copy: (text) => navigator.clipboard.writeText(text),
  }
}
