/** Tells whether the database is ready. This module imports nothing, so that every other module can import it. */

let resolveReady: () => void
let rejectReady: (error: unknown) => void
const whenDatabaseReady = new Promise<void>((resolve, reject) => {
  resolveReady = resolve
  rejectReady = reject
})
// Prevents an unhandled rejection when no code waits for the database.
whenDatabaseReady.catch(() => {})

let whenPrepared = Promise.resolve()

export function announcePreparation(work: Promise<void>): void {
  work.then(resolveReady, rejectReady)
  whenPrepared = work.catch(() => {})
}

/** Can be called before the preparation begins. Rejects if the database can't be opened. */
export const waitForSqliteReady = (): Promise<void> => whenDatabaseReady

/** Resolves at once unless the database is being prepared. Never rejects. */
export const waitForPreparation = (): Promise<void> => whenPrepared
