/**
 * Lists that show of each resident the latest record alone. Asking of every record whether it is the latest takes long
 * when there are many. So the residents are found first, each with one look into the index that is sorted by them, and
 * then their latest records.
 */
import { buildConditionSql, buildWhereSql, type FilterCondition, getConditionValues } from './condition'

interface LatestQuery {
  table: string
  kind: readonly FilterCondition[]
  conditions: readonly FilterCondition[]
  order: readonly string[]
  /** The columns that say whose a record is, and which one is later. */
  latest: { per: string; by: string }
}

/** For `WITH RECURSIVE`: everybody who has a record, deleted or not, and NULL at the end. */
export const buildOwnersSql = (table: string, per: string) => `owner (name) AS (
  SELECT min(${per}) FROM ${table} WHERE ${per} >= ''
  UNION ALL
  SELECT (SELECT min(${per}) FROM ${table} WHERE ${per} > name) FROM owner WHERE name IS NOT NULL
)`

/** The plus keeps SQLite from looking up in the whole table what the filters ask for, again for each resident. */
const meetsAll = ({ table, kind, conditions }: LatestQuery) =>
  [
    ...conditions.map((condition) => buildConditionSql(`+${table}`, condition)),
    buildWhereSql(table, kind),
  ].join(' AND ')

/** The letter at the end of an ID number may be small in some of a resident's records and capital in others. */
const hasLaterOne = ({ table, kind, latest: { per, by } }: LatestQuery) => `name LIKE '%x' AND EXISTS (
  SELECT 1 FROM ${table} AS same WHERE same.${per} = iif(name = upper(name), lower(name), upper(name))
    AND same.${by} > ifnull(time, -9e999) AND ${buildWhereSql('same', kind)}
)`

/** Where the latest records are that meet the filters, in order, and how many there are on all pages. */
export function buildLatestQuery(query: LatestQuery) {
  const { table, kind, conditions, order, latest } = query
  const columns = ['rowid AS place', ...order].map((column) => `${table}.${column}`).join()
  const owner = `${table}.${latest.per}`
  const asked = getConditionValues([...conditions, ...kind])
  return {
    // Records of nobody in particular have nothing to do with each other.
    sql: `WITH RECURSIVE ${buildOwnersSql(table, latest.per)}, latest (name, time) AS MATERIALIZED (
        SELECT name, (SELECT max(${latest.by}) FROM ${table} WHERE ${owner} = name AND ${buildWhereSql(table, kind)})
        FROM owner WHERE name > ''
      )
      SELECT place, count(*) OVER () AS listed FROM (
        SELECT ${columns} FROM latest CROSS JOIN ${table} ON ${owner} = name AND ${table}.${latest.by} IS time
        WHERE NOT (${hasLaterOne(query)}) AND ${meetsAll(query)}
        UNION ALL
        SELECT ${columns} FROM (SELECT '' AS nobody UNION ALL SELECT NULL) CROSS JOIN ${table} ON ${owner} IS nobody
        WHERE ${meetsAll(query)}
      ) ORDER BY ${order.map((column) => `${column} DESC`).join()}`,
    values: [...getConditionValues([...kind, ...kind]), ...asked, ...asked],
  }
}

/** How many residents have a record that meets the filters, be it the latest or not. */
export function buildOwnerCountQuery(query: LatestQuery) {
  const { table, kind, conditions, latest } = query
  return {
    sql: `WITH RECURSIVE ${buildOwnersSql(table, latest.per)} SELECT count(DISTINCT upper(name)) AS total FROM owner
      WHERE EXISTS (SELECT 1 FROM ${table} WHERE ${table}.${latest.per} = name AND ${meetsAll(query)})`,
    values: getConditionValues([...conditions, ...kind]),
  }
}
