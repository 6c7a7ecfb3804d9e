/** Limits for one request, so that photos arrive over a slow village connection before the timeout. */
const MAX_BATCH_RECORDS = 50
const MAX_BATCH_JSON_LENGTH = 1_000_000

/** Keeps the order. An item above the limit gets a batch of its own. */
export function splitIntoBatches<Item>(
  items: readonly Item[],
  getContent: (item: Item) => unknown,
): Item[][] {
  const batches: Item[][] = []
  let batchJsonLength = 0
  for (const item of items) {
    const itemJsonLength = JSON.stringify(getContent(item)).length
    const lastBatch = batches.at(-1)
    if (
      lastBatch &&
      lastBatch.length < MAX_BATCH_RECORDS &&
      batchJsonLength + itemJsonLength <= MAX_BATCH_JSON_LENGTH
    ) {
      lastBatch.push(item)
      batchJsonLength += itemJsonLength
    } else {
      batches.push([item])
      batchJsonLength = itemJsonLength
    }
  }
  return batches
}
