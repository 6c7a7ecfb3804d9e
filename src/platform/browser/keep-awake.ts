/** One object for each running task that keeps the screen on, such as an upload. */
const keepAwakeRequests = new Set<object>()
let wakeLock: WakeLockSentinel | undefined
let lastWakeLockUpdate = Promise.resolve()

async function updateWakeLock(): Promise<void> {
  try {
    if (!keepAwakeRequests.size) await wakeLock?.release()
    else if (!wakeLock || wakeLock.released) wakeLock = await navigator.wakeLock?.request('screen')
  } catch (error) {
    // Browsers refuse this on a low battery, for example. The task continues, although the screen may turn off.
    console.warn('无法保持屏幕常亮', error)
  }
}

/** Runs one update after the other: two at once could request two locks, and one of them would never be released. */
export function scheduleWakeLockUpdate(): void {
  lastWakeLockUpdate = lastWakeLockUpdate.then(updateWakeLock)
}

export function keepAwake(): () => void {
  const request = {}
  keepAwakeRequests.add(request)
  scheduleWakeLockUpdate()
  return () => {
    keepAwakeRequests.delete(request)
    scheduleWakeLockUpdate()
  }
}
