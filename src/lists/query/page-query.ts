/** Reads one page of a list and how many there are in all. */
import type { TableName } from '@/database/schema'
import type { SqlInput } from '@/platform'
import { parseRecord } from '@/records/stored'
import type { PagedRows, Pagination } from '../types'
import { buildWhereSql, type FilterCondition, getConditionValues } from './condition'
import { buildLatestQuery, buildOwnerCountQuery } from './latest'
import { queryWithCache } from './unchanged'

export interface ListQuery {
  table: TableName
  /** Which records of the table the list is about, whatever the filters say. */
  kind?: readonly FilterCondition[]
  /** What the filters ask. */
  conditions: readonly FilterCondition[]
  /** Names of columns, or expressions for what other tables know about the row. */
  columns: readonly string[]
  /** Fields of the stored form, which is never read whole: it may hold photographs. */
  formFields?: readonly string[]
  /** Columns, the greatest value first. */
  order: readonly string[]
  /** Of each `per`, only the records with the greatest `by`. The filters don't change which ones these are. */
  latest?: { per: string; by: string }
}

interface Statement {
  sql: string
  values: readonly SqlInput[]
}

const inOrder = ({ table, order }: ListQuery) =>
  `ORDER BY ${order.map((column) => `${table}.${column} DESC`).join()}`

/** What the page reads and what it counts. */
function statementsFor(query: ListQuery): { places: Statement; total: Statement } {
  const { table, kind = [], conditions, latest } = query
  if (latest) {
    const ofLatest = { ...query, kind, latest }
    return { places: buildLatestQuery(ofLatest), total: buildOwnerCountQuery(ofLatest) }
  }
  const asked = [...kind, ...conditions]
  const found = `FROM ${table} WHERE ${buildWhereSql(table, asked)}`
  const values = getConditionValues(asked)
  return {
    places: { sql: `SELECT ${table}.rowid AS place, NULL AS listed ${found} ${inOrder(query)}`, values },
    total: { sql: `SELECT count(*) AS total ${found}`, values },
  }
}

/** The rows are found first, by columns that an index holds; only those of the page are read. */
function readRows<Row>(query: ListQuery, places: Statement, { number, size }: Pagination) {
  const { table, columns, formFields } = query
  const fields = formFields?.map((field) => `'${field}', data -> '$.${field}'`).join()
  const form = fields ? `CASE WHEN json_valid(data) THEN json_object(${fields}) END` : 'NULL'
  return queryWithCache<Row & { form: string | null; listed: number | null }>(
    `SELECT ${columns.join()}, ${form} AS form, listed
     FROM (${places.sql} LIMIT ? OFFSET ?) CROSS JOIN ${table} ON ${table}.rowid = place ${inOrder(query)}`,
    // One row more tells whether another page follows.
    [...places.values, size + 1, (number - 1) * size],
  )
}

export type RowWithForm<Row> = Row & { form: Readonly<Record<string, unknown>> }

export async function readListPage<Row>(
  query: ListQuery,
  window: Pagination,
): Promise<PagedRows<RowWithForm<Row>>> {
  const { places, total } = statementsFor(query)
  const [rows, [counted]] = await Promise.all([
    readRows<Row>(query, places, window),
    queryWithCache<{ total: number }>(total.sql, total.values),
  ])
  const found = counted?.total ?? 0
  const listed = query.latest ? (rows[0]?.listed ?? 0) : found
  return {
    rows: rows.slice(0, window.size).map((row) => ({ ...row, form: parseRecord(row.form) ?? {} })),
    total: found,
    listed: Math.max(listed, (window.number - 1) * window.size + rows.length),
  }
}
