/*
 * Checks the order of a list's rows after it is loaded again. Each letter stands for a record, so
 * a text describes a whole page.
 */
import { expect, it } from 'vitest'
import { keepRowPositions } from './keep-places'

/**
 * "Y" gets the ID number "b", which makes it another record of the same resident as "b".
 */
const rows = (text: string) =>
  [...text].map((id) => ({ id, residentName: '', certNumId: id.toLowerCase().replace('y', 'b') }))

it.each([
  ['an edited record where it was', 'abc', 'cab', 'cab', 'abc'],
  ['a new record on top', 'abc', 'xab', 'xab', 'xab'],
  ['a new visit in place of the resident’s last one', 'abc', 'Yac', 'Yac', 'aYc'],
  ['a deleted record’s place empty', 'abc', 'acd', 'acd', 'acd'],
  ['a record that has left a later page for the first', 'def', 'cdf', 'eab', 'def'],
  ['nobody when nobody is left', 'abc', '', '', ''],
])('keeps %s', (_, shown, page, first, expected) => {
  // Equal texts share one array, because `keepRowPositions` recognizes the first page by identity.
  const now = rows(page)
  const places = keepRowPositions({
    shown: rows(shown),
    page: now,
    first: page === first ? now : rows(first),
  })
  expect(places.map(({ id }) => id).join('')).toBe(expected)
})
