/**
 * Counts the changes that reach the database behind the pages' back. A list that keeps its rows for a while keeps the
 * number with them, and reads again when it has changed.
 */
let version = 0

export const bumpDataVersion = (): number => ++version

export const getDataVersion = (): number => version
