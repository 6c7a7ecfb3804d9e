/** The database's files can be open in one page only: whoever holds this lock has the device. */
const LOCK = 'device'
const PATIENCE_MS = 2000

/** Takes the lock for the life of the page. */
const hold = (signal?: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    navigator.locks
      .request(LOCK, { signal }, () => {
        resolve()
        return new Promise(() => {})
      })
      .catch(reject)
  })

/** False when the application is open in another tab. A page that was just reloaded lets go a little late. */
export async function claimDevice(): Promise<boolean> {
  const signal = AbortSignal.timeout(PATIENCE_MS)
  try {
    await hold(signal)
    return true
  } catch (error) {
    if (signal.aborted) return false
    throw error
  }
}

/** Resolves when the other tab was closed; the device then belongs to this page. */
export const whenDeviceIsFree = (): Promise<void> => hold()
