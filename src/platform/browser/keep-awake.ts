/** One object for each running task that keeps the screen on, such as an upload. */
const activeRequests = new Set<object>()
let wakeLock: WakeLockSentinel | undefined
let lastUpdate = Promise.resolve()

async function updateWakeLock(): Promise<void> {
  try {
    if (!activeRequests.size) await wakeLock?.release()
    else if (!wakeLock || wakeLock.released) wakeLock = await navigator.wakeLock?.request('screen')
  } catch (error) {
    // Browsers refuse this on a low battery, for example. The task continues, although the screen may turn off.
    console.warn('无法保持屏幕常亮', error)
  }
}

/** Runs one update after the other: two at once could request two locks, and one of them would never be released. */
export function scheduleWakeLockUpdate(): void {
  lastUpdate = lastUpdate.then(updateWakeLock)
}

export function keepAwake(): () => void {
  const request = {}
  activeRequests.add(request)
  scheduleWakeLockUpdate()
  return () => {
    activeRequests.delete(request)
    scheduleWakeLockUpdate()
  }
}
