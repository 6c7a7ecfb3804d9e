/** Something about which the device and the server disagree, and only a person can tell who is right. */
export interface SyncConflict {
  conflictId: string
  conflictTitle: string
  conflictDetailText: string
  /** The first one counts when nobody picks another. */
  choices: {
    key: string
    label: string
    /** What it costs. */
    tip?: string
  }[]
}

/** By `conflictId`, the key of the choice. */
export type ConflictDecisions = Record<string, string>

/** No promise when there is nobody to ask, and one of nothing when somebody has left without an answer. */
export type AskAboutConflicts = (
  conflicts: SyncConflict[],
) => Promise<ConflictDecisions | undefined> | undefined
