/** Reads any table of the local database, page by page. */
import { pageModel, sqlModel } from '@/database/connection'
import { escapeSqliteStringLiteral as quote } from '@/database/literals'
import type { SqlRow } from '@/platform'

export const PAGE_SIZE = 10
const SEARCHED_COLUMNS = ['certNumId', 'residentName', 'data']

export interface TableEntry {
  name: string
  /** Its number of rows. */
  count: number
}

export interface TablePage {
  columns: string[]
  rows: SqlRow[]
  /** Rows that the search found, on all pages. */
  total: number
}

async function countRows(table: string, where = '', values: unknown[] = []): Promise<number> {
  const sql = `SELECT COUNT(*) AS count FROM ${quote(table)}${where && ` WHERE ${where}`}`
  const [found] = await sqlModel<{ count: number }>(sql, values)
  return found?.count ?? 0
}

export async function readTableList(): Promise<TableEntry[]> {
  const tables = await sqlModel<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type='table' AND name NOT LIKE 'sqlite_%'",
  )
  const entries: TableEntry[] = []
  for (const { name } of tables) entries.push({ name, count: await countRows(name) })
  return entries
}

/** A table with none of the columns that are searched gives all its rows. */
export async function readTablePage(table: string, search: string, number: number): Promise<TablePage> {
  const described = await sqlModel<{ name: string }>('SELECT name FROM pragma_table_info(?)', [table])
  const columns = described.map(({ name }) => name)
  const searched = search ? SEARCHED_COLUMNS.filter((column) => columns.includes(column)) : []
  const where = searched.map((column) => `${column} LIKE ?`).join(' OR ')
  const values = searched.map(() => `%${search}%`)
  const total = await countRows(table, where, values)
  const rows = await pageModel(table, { column: '*', where, count: PAGE_SIZE, number }, values)
  return { columns, rows, total }
}
