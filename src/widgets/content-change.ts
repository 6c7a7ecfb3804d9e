/**
 * Remembers when new content appeared on the screen: a page, a record, a popup, or what a closed popup uncovers. Taps
 * that follow too soon were meant for the former content.
 */

/** Longer than a double tap takes, but too short to read new content. */
export const DOUBLE_TAP_MS = 450
/** Shorter than it takes to notice uncovered content and tap it. */
const REACTION_TIME_MS = 250

export const lastContentChange = {
  /** A time of `performance.now()`, or infinity until the new content is drawn. */
  drawnAt: 0,
  /** How long after `drawnAt` a tap at the same place is still meant for the former content. */
  gracePeriodMs: 0,
}

let changeCount = 0

/**
 * Call this once the new content is in the document. The period begins when the content is drawn, which takes a slow
 * phone much longer.
 */
export function markContentChanged(gracePeriodMs = REACTION_TIME_MS): void {
  const changeNumber = ++changeCount
  // If several changes are drawn at once, the longest period applies.
  lastContentChange.gracePeriodMs =
    lastContentChange.drawnAt === Number.POSITIVE_INFINITY
      ? Math.max(lastContentChange.gracePeriodMs, gracePeriodMs)
      : gracePeriodMs
  lastContentChange.drawnAt = Number.POSITIVE_INFINITY
  const onDrawn = () => {
    if (changeNumber === changeCount) lastContentChange.drawnAt = performance.now()
  }
  // Runs right after drawing, before other waiting tasks.
  requestAnimationFrame(() => scheduler.postTask(onDrawn, { priority: 'user-blocking' }))
}
