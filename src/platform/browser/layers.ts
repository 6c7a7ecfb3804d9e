/** What lies above the pages: popups, questions, waiting boxes. The back key closes the topmost one first. */

const closers: (() => void)[] = []

/** Answers the function that takes the layer away again, however it was closed. */
export function addLayer(close: () => void): () => void {
  const layer = () => close()
  closers.push(layer)
  return () => {
    const position = closers.indexOf(layer)
    if (position >= 0) closers.splice(position, 1)
  }
}

/** True when there was one; it may refuse to close. */
export function closeTopLayer(): boolean {
  const close = closers.at(-1)
  close?.()
  return close !== undefined
}
