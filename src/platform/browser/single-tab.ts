/** Only one tab can open the database's files. It holds this lock until it is closed. */
const LOCK_NAME = 'device'
const LOCK_TIMEOUT_MS = 2000

/** Resolves when this page has the lock, and keeps it until the page is closed. */
const acquireLock = (signal?: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    navigator.locks
      .request(LOCK_NAME, { signal }, () => {
        resolve()
        return new Promise(() => {})
      })
      .catch(reject)
  })

/**
 * Returns false if the application is open in another tab. Waits a moment, because a reloaded page releases its lock
 * late.
 */
export async function claimDevice(): Promise<boolean> {
  const signal = AbortSignal.timeout(LOCK_TIMEOUT_MS)
  try {
    await acquireLock(signal)
    return true
  } catch (error) {
    if (signal.aborted) return false
    throw error
  }
}

/** Resolves when the other tab is closed and this page has the lock. */
export const whenDeviceIsFree = (): Promise<void> => acquireLock()
