/*
 * Checks that the batch limits keep each request within the timeout.
 */
import { expect, it } from 'vitest'
import { splitIntoBatches } from './batches'

const SLOW_LINE_BYTES_PER_SECOND = 20_000
const TIMEOUT_SECONDS = 120

it('splits visits with photos into requests that arrive over a slow connection before the timeout', () => {
  // Six visits of 150,012 characters fit below 1,000,000, which takes about 45 seconds.
  const visits = Array.from({ length: 36 }, () => ({ photo: 'x'.repeat(150_000) }))
  const secondsPerRequest = splitIntoBatches(visits, (visit) => visit).map(
    (batch) => JSON.stringify(batch).length / SLOW_LINE_BYTES_PER_SECOND,
  )
  expect(Math.max(...secondsPerRequest)).toBeLessThan(TIMEOUT_SECONDS)
})
