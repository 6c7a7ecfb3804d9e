import { platform } from '@/platform'

/**
 * Runs the work every so often, and tells it how late it comes: for so long the page's thread was busy. Nothing runs
 * while the application is hidden, where the browser itself makes every timer late. Answers what ends it.
 */
export function repeatWhileVisible(everyMs: number, work: (lateMs: number) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let due = 0
  const pause = () => clearTimeout(timer)
  function resume() {
    pause()
    // Not the time of day, which may be set.
    due = performance.now() + everyMs
    timer = setTimeout(run, everyMs)
  }
  function run() {
    try {
      work(Math.round(performance.now() - due))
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
