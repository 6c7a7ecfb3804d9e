/** Popups, questions and loading masks above the pages. The back key closes the topmost one first. */

const layerCloseFunctions: (() => void)[] = []

/**
 * Returns the function that removes the layer. Call it whenever the layer closes, because `closeTopLayer` doesn't remove
 * it.
 */
export function addLayer(close: () => void): () => void {
  // Distinguishes layers that share a `close` function, as all questions do.
  const uniqueClose = () => close()
  layerCloseFunctions.push(uniqueClose)
  return () => {
    const position = layerCloseFunctions.indexOf(uniqueClose)
    if (position >= 0) layerCloseFunctions.splice(position, 1)
  }
}

/** Returns false if there is no layer. A layer may also refuse to close, such as the loading mask. */
export function closeTopLayer(): boolean {
  const close = layerCloseFunctions.at(-1)
  close?.()
  return close !== undefined
}
