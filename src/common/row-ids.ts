let lastRowId = 0

/** Returns the ID for a new row: the time in milliseconds, or the last ID plus 1 if that is greater. */
export function generateLocalRowId(): number {
  lastRowId = Math.max(Date.now(), lastRowId + 1)
  return lastRowId
}

/** Returns the current time, or the time in the last row ID if the clock was set back since. */
export const getLatestKnownTime = (): number => Math.max(Date.now(), lastRowId)

/** Keeps new IDs greater than those of stored rows. */
export function continueRowIdsAfter(id: number): void {
  lastRowId = Math.max(lastRowId, id)
}
