/** What the start knows of the database. It needs nothing itself, so that everybody can ask it. */

let opened: () => void
let failed: (error: unknown) => void
const ready = new Promise<void>((resolve, reject) => {
  opened = resolve
  failed = reject
})
// A failure counts for those who wait, and nobody may.
ready.catch(() => {})

let preparation = Promise.resolve()

export function announcePreparation(work: Promise<void>): void {
  work.then(opened, failed)
  preparation = work.catch(() => {})
}

/** May be called at any time; fails when the database couldn't be opened. */
export const waitForSqliteReady = (): Promise<void> => ready

/** Waits only while the database is being prepared, and never fails. */
export const waitForPreparation = (): Promise<void> => preparation
