/** When the doctor last saw something new: a page, its record, what lies above them, or what that had covered. */

/** Longer than a double tap lasts, shorter than anybody reads. */
export const DOUBLE_TAP_MS = 450
/** Sooner than anybody sees what has come to light, and taps on it. */
const GLANCE_MS = 250

export const contentChange = {
  /** Never, as long as it isn't drawn. */
  drawnAt: 0,
  /** For so long after that a finger at its former place means what stood there before. */
  restMs: 0,
}

let latest = 0

/** To be called once it is in the document. A slow phone draws it a good while later. */
export function markContentChanged(restMs = GLANCE_MS): void {
  const number = ++latest
  // What comes and what goes may be drawn together.
  contentChange.restMs =
    contentChange.drawnAt === Number.POSITIVE_INFINITY ? Math.max(contentChange.restMs, restMs) : restMs
  contentChange.drawnAt = Number.POSITIVE_INFINITY
  const drawn = () => {
    if (number === latest) contentChange.drawnAt = performance.now()
  }
  // Right after the drawing, before whatever else is waiting by then.
  requestAnimationFrame(() => scheduler.postTask(drawn, { priority: 'user-blocking' }))
}
