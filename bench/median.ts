/** Returns the median, so that a round slowed down by other programs doesn't count. */
export function median(times: number[]): number {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!
}
