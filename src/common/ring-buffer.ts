/** Keeps only the latest entries, so that diagnostic data doesn't grow without limit. */
export function createRingBuffer<Entry>(capacity: number) {
  const entries: Entry[] = []
  return {
    add(entry: Entry) {
      entries.push(entry)
      if (entries.length > capacity) entries.shift()
    },
    /** Returns the latest `count` entries, or all of them without a count. The oldest comes first. */
    last: (count = 0): Entry[] => entries.slice(-Math.max(0, count)),
    clear() {
      entries.length = 0
    },
  }
}
