/** What a filter asks of a column. The same conditions narrow a page's rows and the number beside them. */
import { nameToLikePattern, toLikePattern } from '@/common/text'
import { notDeletedCondition } from '@/database/soft-delete'
import type { SqlInput } from '@/platform'

const comparisons = {
  '=': (column: string) => `${column} = ?`,
  '<>': (column: string) => `${column} <> ?`,
  contains: (column: string) => `${column} LIKE ? ESCAPE '\\'`,
  between: (column: string) => `${column} BETWEEN ? AND ?`,
  /** A day that isn't there is in no range. */
  outside: (column: string) => `(${column} BETWEEN ? AND ?) IS NOT TRUE`,
}

interface Comparison {
  column: string
  /** Compares the time that has passed since this other column. */
  since?: string
  /** Compares the number that a text holds: "100.00" is 100. */
  isNumber?: true
  operator: keyof typeof comparisons
  values: readonly SqlInput[]
}

export type FilterCondition =
  | Comparison
  /** One of them is enough. */
  | { any: readonly FilterCondition[] }
  /** What no comparison can say. It calls the list's table by its name. */
  | { sql: string }

const like = (column: string, pattern: string): FilterCondition => ({
  column,
  operator: 'contains',
  values: [`%${pattern}%`],
})

export const filterByText = (column: string, text: string): FilterCondition =>
  like(column, toLikePattern(text))
export const filterByName = (column: string, name: string): FilterCondition =>
  like(column, nameToLikePattern(name))

export function buildConditionSql(table: string, condition: FilterCondition): string {
  if ('any' in condition) return `(${condition.any.map((one) => buildConditionSql(table, one)).join(' OR ')})`
  if ('sql' in condition) return `(${condition.sql})`
  const { column, since, isNumber, operator } = condition
  const own = `${table}.${column}`
  // Forms leave an empty text where a date or a number is missing, and it would count as 0.
  const given = since || isNumber ? `NULLIF(${own}, '')` : own
  // What follows nothing is no number of days later.
  if (since) return comparisons[operator](`(${given} - ifnull(${table}.${since}, 0))`)
  return comparisons[operator](isNumber ? `CAST(${given} AS REAL)` : given)
}

/** In the order in which the statement asks for them. */
export const getConditionValues = (conditions: readonly FilterCondition[]): SqlInput[] =>
  conditions.flatMap((condition) => {
    if ('any' in condition) return getConditionValues(condition.any)
    return 'sql' in condition ? [] : condition.values
  })

/** The records that meet all conditions. The filters come first: they leave the fewest. */
export const buildWhereSql = (table: string, conditions: readonly FilterCondition[]): string =>
  [...conditions.map((condition) => buildConditionSql(table, condition)), notDeletedCondition(table)].join(
    ' AND ',
  )
