/** Requests the last record from devices that send nothing by themselves, and detects new records. */

/** After this time without a reply, the next request is allowed. */
const REPLY_TIMEOUT_MS = 30_000

export function createLastRecordRequester(requestLastRecord: () => Promise<void>) {
  /** When the unanswered request was sent, or 0. */
  let pendingRequestAt = 0
  let lastRecord: { number: number; askedAt: number } | undefined

  return {
    async ask(): Promise<void> {
      if (pendingRequestAt && Date.now() - pendingRequestAt < REPLY_TIMEOUT_MS) return
      pendingRequestAt ||= Date.now()
      await requestLastRecord()
    },
    /**
     * Returns the earliest time at which the record can have been measured, independent of the device's clock: it is
     * newer than the previous record, so it was measured after that one was requested. Returns 0 if that time is
     * unknown, and undefined if the record isn't new.
     */
    onRecord(number: number): number | undefined {
      const previousRecord = lastRecord
      if (!previousRecord || number >= previousRecord.number)
        lastRecord = { number, askedAt: pendingRequestAt || (previousRecord?.askedAt ?? 0) }
      pendingRequestAt = 0
      if (!previousRecord) return 0
      return number > previousRecord.number ? previousRecord.askedAt : undefined
    },
  }
}
