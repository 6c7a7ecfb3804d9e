/** Reads one page of a list and how many there are in all. */
import type { TableName } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { readRecord } from '@/records/stored'
import type { ListPage, PageWindow } from '../types'
import { type Condition, toSql, valuesOf } from './condition'
import { readUnlessUnchanged } from './unchanged'

export interface ListQuery {
  table: TableName
  /** Which records of the table the list is about, whatever the filters say. */
  kind?: readonly Condition[]
  /** What the filters ask. */
  conditions: readonly Condition[]
  /** Names of columns, or expressions for what other tables know about the row. */
  columns: readonly string[]
  /** Fields of the stored form, which is never read whole: it may hold photographs. */
  formFields?: readonly string[]
  /** Columns, the greatest value first. */
  order: readonly string[]
  /** Of each `per`, only the records with the greatest `by`. The filters don't change which ones these are. */
  latest?: { per: string; by: string }
}

const where = (table: string, conditions: readonly Condition[]): string =>
  [notDeletedCondition(table), ...conditions.map((condition) => toSql(table, condition))].join(' AND ')

/** The records that meet the filters: all of them, or only those that are the latest of their kind. */
function findMatching({ table, kind = [], conditions, latest }: ListQuery, onlyLatest: boolean) {
  const all = [...kind, ...conditions]
  if (!latest || !onlyLatest) return { found: where(table, all), values: valuesOf(all) }
  // Records of nobody in particular have nothing to do with each other.
  const newest = `(ifnull(${table}.${latest.per}, '') = '' OR ${table}.${latest.by} = (
    SELECT max(newest.${latest.by}) FROM ${table} AS newest
    WHERE ${where('newest', kind)} AND newest.${latest.per} = ${table}.${latest.per}))`
  return { found: `${where(table, all)} AND ${newest}`, values: valuesOf([...all, ...kind]) }
}

/** The rows are found first, by columns that an index holds; only those of the page are read. */
function pageStatement(query: ListQuery, { number, size }: PageWindow) {
  const { table, columns, formFields, order } = query
  const { found, values } = findMatching(query, true)
  const inOrder = `ORDER BY ${order.map((column) => `${table}.${column} DESC`).join()}`
  const fields = formFields?.map((field) => `'${field}', data -> '$.${field}'`).join()
  const form = fields ? `CASE WHEN json_valid(data) THEN json_object(${fields}) END` : 'NULL'
  return {
    sql: `SELECT ${columns.join()}, ${form} AS form
      FROM ${table} WHERE rowid IN (
        SELECT ${table}.rowid FROM ${table} WHERE ${found} ${inOrder} LIMIT ? OFFSET ?
      ) ${inOrder}`,
    // One row more tells whether another page follows.
    values: [...values, size + 1, (number - 1) * size],
  }
}

async function count(query: ListQuery, what: string, onlyLatest: boolean): Promise<number> {
  const { found, values } = findMatching(query, onlyLatest)
  const sql = `SELECT count(${what}) AS total FROM ${query.table} WHERE ${found}`
  const [answer] = await readUnlessUnchanged<{ total: number }>(sql, values)
  return answer?.total ?? 0
}

export type WithForm<Row> = Row & { form: Readonly<Record<string, unknown>> }

export async function readPage<Row>(query: ListQuery, window: PageWindow): Promise<ListPage<WithForm<Row>>> {
  const { table, latest, conditions } = query
  const page = pageStatement(query, window)
  // The plus keeps SQLite from the index that is sorted by residents, which lacks what the filters ask for.
  const found = count(query, latest ? `DISTINCT +${table}.${latest.per}` : '*', false)
  const [rows, total, counted] = await Promise.all([
    readUnlessUnchanged<Row & { form: string | null }>(page.sql, page.values),
    found,
    // Without a filter everybody who has a record has a latest one.
    latest && conditions.length ? count(query, '*', true) : found,
  ])
  return {
    rows: rows.slice(0, window.size).map((row) => ({ ...row, form: readRecord(row.form) ?? {} })),
    total,
    // Whoever has two records on the latest day takes two rows.
    listed: Math.max(counted, (window.number - 1) * window.size + rows.length),
  }
}
