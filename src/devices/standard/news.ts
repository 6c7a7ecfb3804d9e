/** For devices that tell nothing unasked: they are asked for their last record, again and again. */

/** A question that has no answer by then was lost. */
const LOST_MS = 30_000

export function createRecordRequester(ask: () => Promise<void>) {
  /** When the question was put that has no answer yet. */
  let askedAt = 0
  let last: { number: number; askedAt: number } | undefined

  return {
    async ask(): Promise<void> {
      if (askedAt && Date.now() - askedAt < LOST_MS) return
      askedAt ||= Date.now()
      await ask()
    },
    /**
     * Answers since when the record with this number can have been measured, whatever the device's clock says: what is
     * new since the last answer came after that question. 0 when nobody knows, nothing when it is no news.
     */
    take(number: number): number | undefined {
      const before = last
      if (!before || number >= before.number) last = { number, askedAt: askedAt || (before?.askedAt ?? 0) }
      askedAt = 0
      if (!before) return 0
      return number > before.number ? before.askedAt : undefined
    },
  }
}
