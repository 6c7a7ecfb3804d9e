/** Only one tab can open the database's files. It holds this lock until it is closed. */
const TAB_LOCK_NAME = 'device'
const TAB_LOCK_TIMEOUT_MS = 2000

/** Resolves when this page has the lock, and keeps it until the page is closed. */
const acquireTabLock = (signal?: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    navigator.locks
      .request(TAB_LOCK_NAME, { signal }, () => {
        resolve()
        return new Promise(() => {})
      })
      .catch(reject)
  })

/**
 * Returns false if the application is open in another tab. Waits a moment, because a reloaded page releases its lock
 * late.
 */
export async function tryAcquireTabLock(): Promise<boolean> {
  const signal = AbortSignal.timeout(TAB_LOCK_TIMEOUT_MS)
  try {
    await acquireTabLock(signal)
    return true
  } catch (error) {
    if (signal.aborted) return false
    throw error
  }
}

/** Resolves when the other tab is closed and this page has the lock. */
export const waitForTabLock = (): Promise<void> => acquireTabLock()
