import { platform } from '@/platform'

/**
 * Runs the work at regular intervals, but not while the application is hidden, because browsers then delay timers.
 * `lateMs` is how late the work runs because the main thread was busy. Returns the function that stops it.
 */
export function repeatWhileVisible(intervalMs: number, work: (lateMs: number) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let dueAt = 0
  const pause = () => clearTimeout(timer)
  function resume() {
    pause()
    // Not `Date.now()`, which jumps when the clock is set.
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
  const cleanups = [platform.runtime.onShow(resume), platform.runtime.onHide(pause)]
  if (platform.runtime.isShown()) resume()
  return () => {
    pause()
    for (const stop of cleanups) stop()
  }
}
