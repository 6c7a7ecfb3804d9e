/**
 * The service worker stores the application's files for offline use. It stores a new version beside the current one and
 * activates it on request.
 */

const DOWNLOAD_TIMEOUT_MS = 60_000
const FIRST_RETRY_DELAY_MS = 10_000
const MAX_RETRY_DELAY_MS = 160_000
/** Time after the start by which the application is stored, given a good connection. */
const EXPECTED_APP_STORING_MS = 20_000

const waitForWorkerState = (
  worker: ServiceWorker,
  isExpectedState: (state: ServiceWorkerState) => boolean,
): Promise<void> =>
  new Promise((resolve, reject) => {
    const onStateChange = () => {
      if (worker.state === 'redundant') reject(new Error('The new version could not be stored'))
      else if (isExpectedState(worker.state)) resolve()
    }
    worker.addEventListener('statechange', onStateChange)
    onStateChange()
  })

const failAfterTimeout = (): Promise<never> =>
  new Promise((_, reject) => {
    setTimeout(() => reject(new Error('The new version took too long to load')), DOWNLOAD_TIMEOUT_MS)
  })

/**
 * Returns true if the browser refuses the service worker because it doesn't trust the host's certificate. If the script
 * can't be fetched either, the reason is a weak connection or a network's login page.
 */
async function isCertificateRefused(): Promise<boolean> {
  const registrationError = await navigator.serviceWorker?.register('/sw.js').then(
    () => undefined,
    (error) => error,
  )
  return (
    registrationError?.name === 'SecurityError' &&
    (await fetch('/sw.js').then(
      ({ ok, redirected, headers }) =>
        ok && !redirected && /javascript/.test(headers.get('content-type') ?? ''),
      () => false,
    ))
  )
}

let isAppNotStoredYet = false
let hasStoringAppFailed = false

/** Returns true while the application can't be opened offline and the connection is too weak to store it soon. */
export const shouldStayConnected = (): boolean =>
  isAppNotStoredYet && (hasStoringAppFailed || performance.now() > EXPECTED_APP_STORING_MS)

/**
 * Retries until the application is stored, because browsers give up after a short interruption. Returns false if the
 * host's certificate prevents it.
 */
export async function storeAppForOffline(): Promise<boolean> {
  const { serviceWorker } = navigator
  isAppNotStoredYet = !(await serviceWorker?.getRegistration())?.active
  void serviceWorker?.ready.then(() => {
    isAppNotStoredYet = false
  })
  let retryDelay = FIRST_RETRY_DELAY_MS
  while (isAppNotStoredYet) {
    // Checks twice, because the doctor may have passed a network's login page during the first check.
    if ((await isCertificateRefused()) && (await isCertificateRefused())) {
      isAppNotStoredYet = false
      return false
    }
    const worker = (await serviceWorker?.getRegistration())?.installing
    if (worker) {
      await waitForWorkerState(worker, (state) => state === 'activated').catch(() => {})
      // Waits longer each time: a failed attempt may have downloaded large files, and mobile data costs money.
      retryDelay = Math.min(2 * retryDelay, MAX_RETRY_DELAY_MS)
    }
    hasStoringAppFailed = true
    await new Promise((resolve) => setTimeout(resolve, retryDelay))
  }
  return true
}

/** Downloads the newest version. Returns the function that activates it for the next page load. */
export async function fetchNewVersion(): Promise<() => Promise<void>> {
  const registration = await navigator.serviceWorker?.getRegistration()
  await Promise.race([registration?.update(), failAfterTimeout()])
  const worker = registration?.installing ?? registration?.waiting
  // Either this is the newest version, or there is no service worker and each page load fetches the newest files.
  if (!worker) return async () => {}
  await Promise.race([waitForWorkerState(worker, (state) => state !== 'installing'), failAfterTimeout()])
  return async () => {
    worker.postMessage({ type: 'SKIP_WAITING' })
    await waitForWorkerState(worker, (state) => state === 'activated')
  }
}
