let last = 0

/**
 * The id of a row created on this device: the time in milliseconds, always greater than the one before, even
 * when the clock goes back.
 */
export function generateLocalRowId(): number {
  last = Math.max(Date.now(), last + 1)
  return last
}

/** The latest moment that this device knows of, though its clock may have gone back since. */
export const getLatestKnownTime = (): number => Math.max(Date.now(), last)

/** For ids that were given by somebody else. */
export function continueRowIdsAfter(id: number): void {
  last = Math.max(last, id)
}
