import type { ListRow } from './types'

interface RowsToPlace<Row> {
  /** The page's rows before it was loaded again. */
  shownRows: readonly Row[]
  /** The page's rows now. */
  pageRows: readonly Row[]
  /** The rows of the first page, to which saved records move. */
  firstPageRows: readonly Row[]
}

/**
 * Keeps the rows of a page in their places, although saved records move to the top of the list. The next search sorts
 * them again.
 */
export function keepRowPositions<Row extends ListRow>({
  shownRows,
  pageRows,
  firstPageRows,
}: RowsToPlace<Row>): readonly Row[] {
  const reloadedRows = [...pageRows, ...firstPageRows]
  const findSameRecord = (row: Row) => reloadedRows.find(({ id }) => id === row.id)
  /** Finds a new visit, which replaces the resident's last one in the list. */
  const findNewVisit = ({ certNumId }: Row) =>
    reloadedRows.find(
      (row) => certNumId && row.certNumId === certNumId && !shownRows.some(({ id }) => id === row.id),
    )
  const keptRows = [...new Set(shownRows.flatMap((row) => findSameRecord(row) ?? findNewVisit(row) ?? []))]
  const keptIds = keptRows.map(({ id }) => id)
  const lastKeptPosition = pageRows.findLastIndex(({ id }) => keptIds.includes(id))
  const isNewOnPage = ({ id }: Row) => !keptIds.includes(id)
  return [
    ...(pageRows === firstPageRows ? pageRows.slice(0, lastKeptPosition + 1).filter(isNewOnPage) : []),
    ...keptRows,
    ...pageRows.slice(lastKeptPosition + 1),
  ]
}
