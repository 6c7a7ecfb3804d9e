/** The latest of many, so that what is kept for support never grows. */
export function createRingBuffer<Entry>(capacity: number) {
  const entries: Entry[] = []
  return {
    add(entry: Entry) {
      entries.push(entry)
      if (entries.length > capacity) entries.shift()
    },
    /** Oldest first; without a count all of them. */
    last: (count = 0): Entry[] => entries.slice(-Math.max(0, count)),
    clear() {
      entries.length = 0
    },
  }
}
