/** Reads one page of a list and how many there are in all. */
import type { TableName } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { SqlInput } from '@/platform'
import { readRecord } from '@/records/stored'
import type { ListPage, PageWindow } from '../types'
import { type Condition, toSql } from './condition'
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
  order: readonly string[]
  /** Of each `per`, only the record with the greatest `by`. The filters don't change which one that is. */
  latest?: { per: string; by: string }
}

const where = (table: string, conditions: readonly Condition[]): string =>
  [notDeletedCondition(table), ...conditions.map((condition) => toSql(table, condition))].join(' AND ')

const valuesOf = (conditions: readonly Condition[]): SqlInput[] => conditions.flatMap(({ values }) => values)

/** The records that meet the filters: all of them, or only those that are the latest of their kind. */
function findMatching({ table, kind = [], conditions, latest }: ListQuery, onlyLatest: boolean) {
  const all = [...kind, ...conditions]
  if (!latest || !onlyLatest) return { found: where(table, all), values: valuesOf(all) }
  const newest = `${table}.${latest.by} = (SELECT max(newest.${latest.by}) FROM ${table} AS newest
    WHERE ${where('newest', kind)} AND newest.${latest.per} = ${table}.${latest.per})`
  return { found: `${where(table, all)} AND ${newest}`, values: valuesOf([...all, ...kind]) }
}

/** The rows are found first, by columns that an index holds; only those of the page are read. */
function pageStatement(query: ListQuery, { number, size }: PageWindow) {
  const { table, columns, formFields = [], order } = query
  const { found, values } = findMatching(query, true)
  const inOrder = `ORDER BY ${order.map((column) => `${table}.${column} DESC`).join()}`
  const fields = formFields.map((field) => `'${field}', data -> '$.${field}'`).join()
  return {
    sql: `SELECT ${columns.join()}, CASE WHEN json_valid(data) THEN json_object(${fields}) END AS form
      FROM ${table} WHERE rowid IN (
        SELECT ${table}.rowid FROM ${table} WHERE ${found} ${inOrder} LIMIT ? OFFSET ?
      ) ${inOrder}`,
    values: [...values, size, (number - 1) * size],
  }
}

/** Residents are counted where the page shows one record of each. */
async function count(query: ListQuery, onlyLatest: boolean): Promise<number> {
  const { table, latest } = query
  const { found, values } = findMatching(query, onlyLatest)
  // The plus keeps SQLite from the index that is sorted by residents, which lacks what the filters ask for.
  const counted = latest ? `DISTINCT +${table}.${latest.per}` : '*'
  const sql = `SELECT count(${counted}) AS total FROM ${table} WHERE ${found}`
  const [answer] = await readUnlessUnchanged<{ total: number }>(sql, values)
  return answer?.total ?? 0
}

export type WithForm<Row> = Row & { form: Readonly<Record<string, unknown>> }

export async function readPage<Row>(query: ListQuery, window: PageWindow): Promise<ListPage<WithForm<Row>>> {
  const page = pageStatement(query, window)
  const people = count(query, false)
  const [rows, total, listed] = await Promise.all([
    readUnlessUnchanged<Row & { form: string | null }>(page.sql, page.values),
    people,
    // Without a filter everybody who has a record has a latest one.
    query.latest && query.conditions.length ? count(query, true) : people,
  ])
  return { rows: rows.map((row) => ({ ...row, form: readRecord(row.form) ?? {} })), total, listed }
}
