/** With photographs a request has to arrive over a village's connection before it is given up. */
const MAX_RECORDS = 50
const MAX_LENGTH = 1_000_000

/** The items in their order, as many at a time as one request may hold. A large one goes alone. */
export function splitIntoBatches<Item>(items: readonly Item[], sent: (item: Item) => unknown): Item[][] {
  const portions: Item[][] = []
  let length = 0
  for (const item of items) {
    const itemLength = JSON.stringify(sent(item)).length
    const last = portions.at(-1)
    if (last && last.length < MAX_RECORDS && length + itemLength <= MAX_LENGTH) {
      last.push(item)
      length += itemLength
    } else {
      portions.push([item])
      length = itemLength
    }
  }
  return portions
}
