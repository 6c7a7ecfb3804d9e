/** Reads any table of the local database page by page. */
import { pageModel, sqlModel } from '@/database/connection'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import type { SqlRow } from '@/platform'

export const ROWS_PER_PAGE = 10
/**
 * These names go into the SQL condition without quotes, so they must remain plain column names.
 */
const SEARCHABLE_COLUMNS = ['certNumId', 'residentName', 'data']

export interface TableWithCount {
  name: string
  /** Number of rows. */
  count: number
}

export interface TablePage {
  columns: string[]
  rows: SqlRow[]
  /** Number of rows on all pages that match the search. */
  total: number
}

/**
 * `where` becomes part of the statement, so it may contain only fixed text and placeholders, with
 * the user's input in `values`. An empty `where` leaves the whole clause out.
 */
async function countRows(table: string, where = '', values: unknown[] = []): Promise<number> {
  const sql = `SELECT COUNT(*) AS count FROM ${quote(table)}${where && ` WHERE ${where}`}`
  const [countRow] = await sqlModel<{ count: number }>(sql, values)
  return countRow?.count ?? 0
}

export async function readTablesWithCounts(): Promise<TableWithCount[]> {
  const tables = await sqlModel<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite_%'",
  )
  const tablesWithCounts: TableWithCount[] = []
  // Counts one table after the other, in the order in which SQLite lists them.
  for (const { name } of tables) tablesWithCounts.push({ name, count: await countRows(name) })
  return tablesWithCounts
}

/** Ignores the search if the table has none of the searchable columns. */
export async function readTablePage(table: string, search: string, pageNumber: number): Promise<TablePage> {
  const columnRows = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  const columns = columnRows.map(({ name }) => name)
  // Keeps only columns that the table has, because a missing one would make the query fail.
  const searchedColumns = search ? SEARCHABLE_COLUMNS.filter((column) => columns.includes(column)) : []
  // For a table with `residentName` and `data` this gives "residentName LIKE ? OR data LIKE ?",
  // which needs the search text twice, once per placeholder.
  const searchCondition = searchedColumns.map((column) => `${column} LIKE ?`).join(' OR ')
  const searchValues = searchedColumns.map(() => `%${search}%`)
  const total = await countRows(table, searchCondition, searchValues)
  // Uses the same condition and values as the count, so that `total` fits the pages. Page numbers
  // start at 1.
  const rows = await pageModel(
    table,
    { column: '*', where: searchCondition, count: ROWS_PER_PAGE, number: pageNumber },
    searchValues,
  )
  return { columns, rows, total }
}
