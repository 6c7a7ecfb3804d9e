import { platform } from '@/platform'

/**
 * Runs the work at regular intervals. `lateMs` is how late it runs because the main thread was busy. Pauses while the
 * application is hidden, because browsers delay timers then. Returns the function that stops it.
 */
export function repeatWhileVisible(intervalMs: number, work: (lateMs: number) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let dueAt = 0
  const pause = () => clearTimeout(timer)
  function resume() {
    pause()
    // `Date.now()` would jump if the clock is set.
    dueAt = performance.now() + intervalMs
    timer = setTimeout(run, intervalMs)
  }
  function run() {
    try {
      work(Math.round(performance.now() - dueAt))
    } finally {
      resume()
    }
  }
  const stopListening = [platform.runtime.onShow(resume), platform.runtime.onHide(pause)]
  if (platform.runtime.isShown()) resume()
  return () => {
    pause()
    for (const stop of stopListening) stop()
  }
}
