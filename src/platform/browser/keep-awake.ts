/** Keeps the screen on while anybody needs it: an upload may end before the synchronisation that waits for its turn. */
const needs = new Set<object>()
let lock: WakeLockSentinel | undefined
let latest = Promise.resolve()

async function settleLock(): Promise<void> {
  try {
    if (!needs.size) await lock?.release()
    else if (!lock || lock.released) lock = await navigator.wakeLock?.request('screen')
  } catch (error) {
    // Refused on a low battery, for instance: the work goes on, only the screen may go dark.
    console.warn('无法保持屏幕常亮', error)
  }
}

/** One after the other, or a second lock would take the place of one that is never released. */
export function renewWakeLock(): void {
  latest = latest.then(settleLock)
}

export function keepAwake(): () => void {
  const need = {}
  needs.add(need)
  renewWakeLock()
  return () => {
    needs.delete(need)
    renewWakeLock()
  }
}
