/*
 * Checks that a tiny claim passes while a large one still waits for memory.
 */
import { expect, it } from 'vitest'
import { createMemoryBudget } from './room'

it('lets a login pass by the photographs that wait for room', async () => {
  const room = createMemoryBudget(256_000_000)
  const leaving = new AbortController()
  await room.take({}, 250_000_000, leaving.signal)
  const waiting = room.take({}, 30_000_000, leaving.signal)
  // 2,000 is below a thousandth of the limit, 256,000.
  await room.take({}, 2_000, AbortSignal.timeout(100))
  leaving.abort()
  await expect(waiting).rejects.toThrow()
})
