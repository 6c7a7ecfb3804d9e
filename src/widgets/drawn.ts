/**
 * Remembers when new content appeared on the screen: a page, a record, a popup, or what a closed popup uncovers. Taps
 * that follow too soon were meant for the former content.
 */

/** Longer than a double tap takes, but too short to read new content. */
export const DOUBLE_TAP_MS = 450
/** Too short to notice uncovered content and tap it. */
const REACTION_MS = 250

export const contentChange = {
  /** A time of `performance.now()`, or infinity until the new content is drawn. */
  drawnAt: 0,
  /** How long after `drawnAt` a tap at the same place is still meant for the former content. */
  restMs: 0,
}

let changeCount = 0

/** Call this once the new content is in the document. A slow phone draws it much later. */
export function markContentChanged(restMs = REACTION_MS): void {
  const changeNumber = ++changeCount
  // Several changes may be drawn at once: the longest time applies.
  contentChange.restMs =
    contentChange.drawnAt === Number.POSITIVE_INFINITY ? Math.max(contentChange.restMs, restMs) : restMs
  contentChange.drawnAt = Number.POSITIVE_INFINITY
  const onDrawn = () => {
    if (changeNumber === changeCount) contentChange.drawnAt = performance.now()
  }
  // Runs right after drawing, before other waiting tasks.
  requestAnimationFrame(() => scheduler.postTask(onDrawn, { priority: 'user-blocking' }))
}
