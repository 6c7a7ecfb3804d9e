/** Work on many rows in small steps, so that no single statement keeps the database from everybody else. */

/** Lets one question mark stand for a whole list: `id ${IN_LIST}`. */
export const IN_LIST = 'IN (SELECT value FROM json_each(?))'

/** The parts of a list, one after the other, with a pause between them. */
export async function* inBatches<T>(list: readonly T[], size: number, pauseMs = 0): AsyncGenerator<T[]> {
  for (let start = 0; start < list.length; start += size) {
    if (start && pauseMs) await new Promise((resolve) => setTimeout(resolve, pauseMs))
    yield list.slice(start, start + size)
  }
}

/** Repeats a step that deals with at most `size` rows until it finds fewer; gives the number of each round. */
export async function* repeatUntilDone(size: number, step: () => Promise<number>): AsyncGenerator<number> {
  let count: number
  do {
    count = await step()
    yield count
  } while (count >= size)
}
