let lastId = 0

/** Returns the ID for a new row: the time in milliseconds, or the last ID plus 1 if that is greater. */
export function generateLocalRowId(): number {
  lastId = Math.max(Date.now(), lastId + 1)
  return lastId
}

/** Returns the current time, or the time in the last row ID if the clock was set back since. */
export const getLatestKnownTime = (): number => Math.max(Date.now(), lastId)

/** Keeps new IDs greater than those of stored rows. */
export function continueRowIdsAfter(id: number): void {
  lastId = Math.max(lastId, id)
}
