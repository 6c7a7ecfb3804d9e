/**
 * The service worker keeps the application's files for use without a network. A newer version is stored beside the
 * one in use and takes its place when told to.
 */

const DOWNLOAD_LIMIT_MS = 60_000
const RETRY_MS = 10_000
const LONGEST_PAUSE_MS = 160_000
/** By then a good line has stored the application. */
const USUAL_MS = 20_000

const whenState = (worker: ServiceWorker, isReached: (state: ServiceWorkerState) => boolean): Promise<void> =>
  new Promise((resolve, reject) => {
    const look = () => {
      if (worker.state === 'redundant') reject(new Error('The new version could not be stored'))
      else if (isReached(worker.state)) resolve()
    }
    worker.addEventListener('statechange', look)
    look()
  })

const timeLimit = (): Promise<never> =>
  new Promise((_, reject) => {
    setTimeout(() => reject(new Error('The new version took too long to load')), DOWNLOAD_LIMIT_MS)
  })

/**
 * True for a page that is shown although the browser doesn't trust its certificate: it loads everything then, but keeps
 * nothing for use without a network. On a weak line, or behind a network's own login page, the page doesn't get the script
 * either.
 */
async function isCertificateRefused(): Promise<boolean> {
  const refusal = await navigator.serviceWorker?.register('/sw.js').then(
    () => undefined,
    (error) => error,
  )
  return (
    refusal?.name === 'SecurityError' &&
    (await fetch('/sw.js').then(
      ({ ok, redirected, headers }) =>
        ok && !redirected && /javascript/.test(headers.get('content-type') ?? ''),
      () => false,
    ))
  )
}

let isMissing = false
let hasFailed = false

/** Whether the application doesn't open without a network yet, and the line is too weak to store it soon. */
export const shouldStayConnected = (): boolean => isMissing && (hasFailed || performance.now() > USUAL_MS)

/**
 * The browser gives up when the line is gone for a moment, so it is told anew until the application is stored. False when
 * its certificate keeps it from that.
 */
export async function storeForOffline(): Promise<boolean> {
  const { serviceWorker } = navigator
  isMissing = !(await serviceWorker?.getRegistration())?.active
  void serviceWorker?.ready.then(() => {
    isMissing = false
  })
  let pause = RETRY_MS
  while (isMissing) {
    // A network's own login page may have come first, and the script only after it.
    if ((await isCertificateRefused()) && (await isCertificateRefused())) {
      isMissing = false
      return false
    }
    const worker = (await serviceWorker?.getRegistration())?.installing
    if (worker) {
      await whenState(worker, (state) => state === 'activated').catch(() => {})
      // Each time large files may be loaded in vain, and mobile data costs money.
      pause = Math.min(2 * pause, LONGEST_PAUSE_MS)
    }
    hasFailed = true
    await new Promise((resolve) => setTimeout(resolve, pause))
  }
  return true
}

/**
 * Resolves when the newest version is on the device, with the function that puts it in use from the next loading of
 * the page on.
 */
export async function fetchNewVersion(): Promise<() => Promise<void>> {
  const registration = await navigator.serviceWorker?.getRegistration()
  await Promise.race([registration?.update(), timeLimit()])
  const worker = registration?.installing ?? registration?.waiting
  // Without one every loading of the page fetches the newest files.
  if (!worker) return async () => {}
  await Promise.race([whenState(worker, (state) => state !== 'installing'), timeLimit()])
  return async () => {
    worker.postMessage({ type: 'SKIP_WAITING' })
    await whenState(worker, (state) => state === 'activated')
  }
}
