/** A difference between device and server that the doctor has to decide about. */
export interface SyncConflict {
  conflictId: string
  conflictTitle: string
  conflictDetailText: string
  /** The first one is the default. */
  choices: {
    key: string
    label: string
    /** Warns what the choice would remove. */
    tip?: string
  }[]
}

/** The key of the selected choice, by `conflictId`. */
export type ConflictDecisions = Record<string, string>

/**
 * Asks the doctor. Returns undefined if no popup is open to ask with, and resolves with undefined if the doctor closes
 * it without a decision.
 */
export type AskAboutConflicts = (
  conflicts: SyncConflict[],
) => Promise<ConflictDecisions | undefined> | undefined
