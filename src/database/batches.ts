/** Splits work on many rows into batches, so that no single statement blocks the database for long. */

/** Binds a whole list to one question mark: `id ${IN_LIST_SQL}`. */
export const IN_LIST_SQL = 'IN (SELECT value FROM json_each(?))'

/** Yields the list in batches of `batchSize`, with a pause between them. */
export async function* inBatches<T>(list: readonly T[], batchSize: number, pauseMs = 0): AsyncGenerator<T[]> {
  for (let start = 0; start < list.length; start += batchSize) {
    if (start && pauseMs) await new Promise((resolve) => setTimeout(resolve, pauseMs))
    yield list.slice(start, start + batchSize)
  }
}

/** Repeats `step` until it processes fewer than `batchSize` rows. Yields the number of rows after each step. */
export async function* repeatUntilDone(
  batchSize: number,
  step: () => Promise<number>,
): AsyncGenerator<number> {
  let count: number
  do {
    count = await step()
    yield count
  } while (count >= batchSize)
}
