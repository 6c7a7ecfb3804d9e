/*
 * Checks `keepRowPositions` with strings in which each letter is a row, so a case reads as shown
 * page, reloaded page, first page and expected order.
 */
import { expect, it } from 'vitest'
import { keepRowPositions } from './row-positions'

/**
 * `Y` gets the `certNumId` "b" like row `b`, but its own id, so it counts as a new visit of that
 * resident.
 */
const createRows = (text: string) =>
  [...text].map((id) => ({ id, residentName: '', certNumId: id.toLowerCase().replace('y', 'b') }))

it.each([
  ['an edited record at its position', 'abc', 'cab', 'cab', 'abc'],
  ['a new record on top', 'abc', 'xab', 'xab', 'xab'],
  ['a new visit at the position of the resident’s last one', 'abc', 'Yac', 'Yac', 'aYc'],
  ['the order of the remaining records when one is deleted', 'abc', 'acd', 'acd', 'acd'],
  ['an edited record on its page, although it now belongs on the first page', 'def', 'cdf', 'eab', 'def'],
  ['no row if the page is now empty', 'abc', '', '', ''],
])('reloads a list and keeps %s', (_, shown, page, first, expected) => {
  const pageRows = createRows(page)
  const placedRows = keepRowPositions({
    shownRows: createRows(shown),
    pageRows,
    firstPageRows: page === first ? pageRows : createRows(first),
  })
  expect(placedRows.map(({ id }) => id).join('')).toBe(expected)
})
