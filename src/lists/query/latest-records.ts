/**
 * SQL for lists that show only the latest record of each resident. Comparing every record with all others would be slow.
 * So the query first finds the residents, with one index lookup each, and then their latest records.
 */
import { buildConditionSql, buildWhereSql, type FilterCondition, getConditionValues } from './condition'

interface LatestRecordsQuery {
  table: string
  kind: readonly FilterCondition[]
  conditions: readonly FilterCondition[]
  order: readonly string[]
  /** `per` is the column that identifies the resident, and `by` the column with the time. */
  latest: { per: string; by: string }
}

/**
 * Returns a recursive table expression with the ID numbers of all residents who have a record, even a deleted one. Its
 * last row is NULL.
 */
export const buildRecordOwnersSql = (table: string, idNumberColumn: string) => `owner (name) AS (
  SELECT min(${idNumberColumn}) FROM ${table} WHERE ${idNumberColumn} >= ''
  UNION ALL
  SELECT (SELECT min(${idNumberColumn}) FROM ${table} WHERE ${idNumberColumn} > name) FROM owner WHERE name IS NOT NULL
)`

/**
 * The plus before the table's name stops SQLite from using the filters' indexes, with which it would search the whole
 * table for each resident.
 */
const buildMatchSql = ({ table, kind, conditions }: LatestRecordsQuery) =>
  [
    ...conditions.map((condition) => buildConditionSql(`+${table}`, condition)),
    buildWhereSql(table, kind),
  ].join(' AND ')

/**
 * Checks for a later record of the same resident under the other spelling of the ID number, which may end in "x" or "X".
 */
const buildLaterRecordSql = ({
  table,
  kind,
  latest: { per: idNumberColumn, by: timeColumn },
}: LatestRecordsQuery) => `name LIKE '%x' AND EXISTS (
  SELECT 1 FROM ${table} AS same WHERE same.${idNumberColumn} = iif(name = upper(name), lower(name), upper(name))
    AND same.${timeColumn} > ifnull(time, -9e999) AND ${buildWhereSql('same', kind)}
)`

/** Finds the latest records that meet the filters. Returns their row IDs in order, and their total number with each. */
export function buildLatestRecordsQuery(query: LatestRecordsQuery) {
  const { table, kind, conditions, order, latest } = query
  const columnsSql = ['rowid AS place', ...order].map((column) => `${table}.${column}`).join()
  const ownerColumn = `${table}.${latest.per}`
  const matchValues = getConditionValues([...conditions, ...kind])
  return {
    // Lists every record without an ID number, because it isn't known which of them belong to the same resident.
    sql: `WITH RECURSIVE ${buildRecordOwnersSql(table, latest.per)}, latest (name, time) AS MATERIALIZED (
        SELECT name, (SELECT max(${latest.by}) FROM ${table} WHERE ${ownerColumn} = name AND ${buildWhereSql(table, kind)})
        FROM owner WHERE name > ''
      )
      SELECT place, count(*) OVER () AS listed FROM (
        SELECT ${columnsSql} FROM latest CROSS JOIN ${table} ON ${ownerColumn} = name AND ${table}.${latest.by} IS time
        WHERE NOT (${buildLaterRecordSql(query)}) AND ${buildMatchSql(query)}
        UNION ALL
        SELECT ${columnsSql} FROM (SELECT '' AS nobody UNION ALL SELECT NULL) CROSS JOIN ${table} ON ${ownerColumn} IS nobody
        WHERE ${buildMatchSql(query)}
      ) ORDER BY ${order.map((column) => `${column} DESC`).join()}`,
    values: [...getConditionValues([...kind, ...kind]), ...matchValues, ...matchValues],
  }
}

/** Counts the residents with a record that meets the filters, even if it isn't their latest. */
export function buildOwnerCountQuery(query: LatestRecordsQuery) {
  const { table, kind, conditions, latest } = query
  return {
    sql: `WITH RECURSIVE ${buildRecordOwnersSql(table, latest.per)} SELECT count(DISTINCT upper(name)) AS total FROM owner
      WHERE EXISTS (SELECT 1 FROM ${table} WHERE ${table}.${latest.per} = name AND ${buildMatchSql(query)})`,
    values: getConditionValues([...conditions, ...kind]),
  }
}
