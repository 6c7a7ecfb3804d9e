import type { ListRow } from './types'

interface RowsToPlace<Row> {
  /** The rows that the doctor sees. */
  shownRows: readonly Row[]
  /** The same page, loaded again. */
  pageRows: readonly Row[]
  /** The first page, to which saved records move. */
  firstPageRows: readonly Row[]
}

/**
 * Keeps the rows of a page where the doctor has seen them, although saved records move to the top of the list. The next
 * search sorts them again.
 */
export function keepRowPositions<Row extends ListRow>({
  shownRows,
  pageRows,
  firstPageRows,
}: RowsToPlace<Row>): readonly Row[] {
  const currentRows = [...pageRows, ...firstPageRows]
  const findSameRecord = (row: Row) => currentRows.find(({ id }) => id === row.id)
  /** A new visit replaces the resident's last one. */
  const findNewVisit = ({ certNumId }: Row) =>
    currentRows.find(
      (row) => certNumId && row.certNumId === certNumId && !shownRows.some(({ id }) => id === row.id),
    )
  const keptRows = [...new Set(shownRows.flatMap((row) => findSameRecord(row) ?? findNewVisit(row) ?? []))]
  const keptIds = keptRows.map(({ id }) => id)
  const lastKeptPosition = pageRows.findLastIndex(({ id }) => keptIds.includes(id))
  const isNew = ({ id }: Row) => !keptIds.includes(id)
  return [
    ...(pageRows === firstPageRows ? pageRows.slice(0, lastKeptPosition + 1).filter(isNew) : []),
    ...keptRows,
    ...pageRows.slice(lastKeptPosition + 1),
  ]
}
