import type { ListRow } from './types'

interface Pages<Row> {
  /** What the doctor sees. */
  shown: readonly Row[]
  /** The same page as it is now. */
  page: readonly Row[]
  /** The first page as it is now: what was saved last stands there. */
  first: readonly Row[]
}

/**
 * A saved record moves to the top of its list, but the doctor goes on where he was: whoever stood on the page keeps
 * his place there until the doctor asks for something else.
 */
export function keepRowPositions<Row extends ListRow>({ shown, page, first }: Pages<Row>): readonly Row[] {
  const now = [...page, ...first]
  const sameRecord = (row: Row) => now.find(({ id }) => id === row.id)
  /** A new visit takes the place of the resident's last one. */
  const sameResident = ({ certNumId }: Row) =>
    now.find((row) => certNumId && row.certNumId === certNumId && !shown.some(({ id }) => id === row.id))
  const placed = [...new Set(shown.flatMap((row) => sameRecord(row) ?? sameResident(row) ?? []))]
  const ids = placed.map(({ id }) => id)
  const last = page.findLastIndex(({ id }) => ids.includes(id))
  const isNew = ({ id }: Row) => !ids.includes(id)
  return [
    ...(page === first ? page.slice(0, last + 1).filter(isNew) : []),
    ...placed,
    ...page.slice(last + 1),
  ]
}
