import { fileLogger } from '@/logging/file-logger'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'

const TRAIL_KEY = 'appJsServiceSessionTrail'
const TRAIL_LENGTH = 10
const RESTART_WINDOW_MS = 90_000

interface Launch {
  at: number
  likelyRestart: boolean
}

/**
 * A start soon after the last one means that the browser threw the page away. The doctor begins at the home page
 * again in any case; the trail tells whoever looks for the reason.
 */
export function recordLaunch(now = Date.now()): void {
  platform.storage.set('appVersionCode', platform.runtime.versionCode)
  platform.storage.set('appVersion', platform.runtime.versionName)
  const stored = platform.storage.get(TRAIL_KEY)
  const trail = Array.isArray(stored) ? (stored as Launch[]) : []
  const gapMs = now - (trail.at(-1)?.at ?? 0)
  const likelyRestart = gapMs < RESTART_WINDOW_MS
  platform.storage.set(TRAIL_KEY, [...trail, { at: now, likelyRestart }].slice(-TRAIL_LENGTH))
  if (likelyRestart) fileLogger.writeRawLine('jsheap-', JSON.stringify({ kind: 'jsrestart-recovery', gapMs }))
}

export async function readSystemInfo(): Promise<void> {
  const read = async () => {
    const info = await platform.runtime.systemInfo()
    const store = useAppStore()
    store.setSystemInfo(info)
    store.setStatusBarHeight(info.safeAreaInsets.top)
  }
  platform.runtime.onResize(() => void read())
  await read()
}
