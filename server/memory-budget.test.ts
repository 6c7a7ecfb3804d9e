/*
 * Checks that a tiny reservation is granted at once while a larger one waits.
 */
import { expect, it } from 'vitest'
import { createMemoryBudget } from './memory-budget'

it('lets a small reply pass while photographs wait for memory', async () => {
  const memoryBudget = createMemoryBudget(256_000_000)
  const abortController = new AbortController()
  await memoryBudget.take({}, 250_000_000, abortController.signal)
  // Waits, since 250 + 30 million exceeds 256 million.
  const pendingPhotographs = memoryBudget.take({}, 30_000_000, abortController.signal)
  // Below the no-wait share of 256,000 bytes; waiting would reject after 100 ms.
  await memoryBudget.take({}, 2_000, AbortSignal.timeout(100))
  abortController.abort()
  await expect(pendingPhotographs).rejects.toThrow()
})
