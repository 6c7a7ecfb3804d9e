/** Reads one page of a list, and counts all records that meet the filters. */
import type { TableName } from '@/database/schema'
import type { SqlInput } from '@/platform'
import { parseRecord } from '@/records/stored-record'
import type { PagedRows, Pagination } from '../types'
import { buildWhereSql, type FilterCondition, getConditionValues } from './condition'
import { buildLatestRecordsQuery, buildOwnerCountQuery } from './latest-records'
import { queryWithCache } from './query-cache'

export interface ListQuery {
  table: TableName
  /** Conditions that always apply to this list, such as the kind of visit. */
  kind?: readonly FilterCondition[]
  /** Conditions from the filters. */
  conditions: readonly FilterCondition[]
  /** Column names, or SQL expressions for values from other tables. */
  columns: readonly string[]
  /** Keys to read from the stored form. Reading the whole form would be slow, because it may contain photos. */
  formFields?: readonly string[]
  /** Columns to sort by, in descending order. */
  order: readonly string[]
  /**
   * Lists only the record with the highest value in column `by` for each value in column `per`, and then applies the
   * filters.
   */
  latest?: { per: string; by: string }
}

interface SqlStatement {
  sql: string
  values: readonly SqlInput[]
}

const buildOrderSql = ({ table, order }: ListQuery) =>
  `ORDER BY ${order.map((column) => `${table}.${column} DESC`).join()}`

/** Returns the statements that find the rows of a page and count all of them. */
function buildPageStatements(query: ListQuery): {
  rowIdStatement: SqlStatement
  countStatement: SqlStatement
} {
  const { table, kind = [], conditions, latest } = query
  if (latest) {
    const latestRecordsQuery = { ...query, kind, latest }
    return {
      rowIdStatement: buildLatestRecordsQuery(latestRecordsQuery),
      countStatement: buildOwnerCountQuery(latestRecordsQuery),
    }
  }
  const allConditions = [...kind, ...conditions]
  const fromSql = `FROM ${table} WHERE ${buildWhereSql(table, allConditions)}`
  const values = getConditionValues(allConditions)
  return {
    rowIdStatement: {
      sql: `SELECT ${table}.rowid AS place, NULL AS listed ${fromSql} ${buildOrderSql(query)}`,
      values,
    },
    countStatement: { sql: `SELECT count(*) AS total ${fromSql}`, values },
  }
}

/** Finds the row IDs first, which needs only indexed columns, and then reads just the rows of this page. */
function readPageRows<Row>(query: ListQuery, rowIdStatement: SqlStatement, { number, size }: Pagination) {
  const { table, columns, formFields } = query
  const jsonFieldsSql = formFields?.map((field) => `'${field}', data -> '$.${field}'`).join()
  const formSql = jsonFieldsSql ? `CASE WHEN json_valid(data) THEN json_object(${jsonFieldsSql}) END` : 'NULL'
  return queryWithCache<Row & { form: string | null; listed: number | null }>(
    `SELECT ${columns.join()}, ${formSql} AS form, listed
     FROM (${rowIdStatement.sql} LIMIT ? OFFSET ?) CROSS JOIN ${table} ON ${table}.rowid = place ${buildOrderSql(query)}`,
    // One additional row shows whether there is another page.
    [...rowIdStatement.values, size + 1, (number - 1) * size],
  )
}

export type RowWithForm<Row> = Row & { form: Readonly<Record<string, unknown>> }

export async function readListPage<Row>(
  query: ListQuery,
  pagination: Pagination,
): Promise<PagedRows<RowWithForm<Row>>> {
  const { rowIdStatement, countStatement } = buildPageStatements(query)
  const [rows, [countRow]] = await Promise.all([
    readPageRows<Row>(query, rowIdStatement, pagination),
    queryWithCache<{ total: number }>(countStatement.sql, countStatement.values),
  ])
  const matchCount = countRow?.total ?? 0
  const listedCount = query.latest ? (rows[0]?.listed ?? 0) : matchCount
  return {
    rows: rows.slice(0, pagination.size).map((row) => ({ ...row, form: parseRecord(row.form) ?? {} })),
    total: matchCount,
    listed: Math.max(listedCount, (pagination.number - 1) * pagination.size + rows.length),
  }
}
