/*
 * Checks that splitting by size keeps each request short enough for a slow connection.
 */
import { expect, it } from 'vitest'
import { splitIntoBatches } from './portions'

const VILLAGE_LINE = 20_000
const GIVEN_UP_AFTER = 120

it('sends visits with photographs in requests that arrive over a slow line before they are given up', () => {
  const visits = Array.from({ length: 36 }, () => ({ photo: 'x'.repeat(150_000) }))
  const seconds = splitIntoBatches(visits, (visit) => visit).map(
    (portion) => JSON.stringify(portion).length / VILLAGE_LINE,
  )
  // Six visits of 150,012 characters fit into 1,000,000, so each portion takes about 45 seconds;
  // all 36 together would take 270.
  expect(Math.max(...seconds)).toBeLessThan(GIVEN_UP_AFTER)
})
