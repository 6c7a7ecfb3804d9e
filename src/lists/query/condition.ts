/** Filter conditions as SQL, both for the rows of a page and for their total number. */
import { escapeLikeWildcards, nameToLikePattern } from '@/common/text'
import { notDeletedCondition } from '@/database/soft-delete'
import type { SqlInput } from '@/platform'

const OPERATOR_SQL = {
  '=': (column: string) => `${column} = ?`,
  '<>': (column: string) => `${column} <> ?`,
  contains: (column: string) => `${column} LIKE ? ESCAPE '\\'`,
  between: (column: string) => `${column} BETWEEN ? AND ?`,
  /** A missing value is outside of every range. */
  outside: (column: string) => `(${column} BETWEEN ? AND ?) IS NOT TRUE`,
}

interface ColumnComparison {
  column: string
  /** Another column with a time. The condition then applies to the time between the two. */
  since?: string
  /** Compares texts as numbers: "100.00" equals 100. */
  isNumber?: true
  operator: keyof typeof OPERATOR_SQL
  values: readonly SqlInput[]
}

export type FilterCondition =
  | ColumnComparison
  /** At least one of these conditions must hold. */
  | { any: readonly FilterCondition[] }
  /** Any other SQL condition. It refers to the list's table by that table's name. */
  | { sql: string }

const buildLikeCondition = (column: string, pattern: string): FilterCondition => ({
  column,
  operator: 'contains',
  values: [`%${pattern}%`],
})

export const filterByText = (column: string, text: string): FilterCondition =>
  buildLikeCondition(column, escapeLikeWildcards(text))
export const filterByName = (column: string, name: string): FilterCondition =>
  buildLikeCondition(column, nameToLikePattern(name))

export function buildConditionSql(table: string, condition: FilterCondition): string {
  if ('any' in condition) return `(${condition.any.map((one) => buildConditionSql(table, one)).join(' OR ')})`
  if ('sql' in condition) return `(${condition.sql})`
  const { column, since, isNumber, operator } = condition
  const qualifiedColumn = `${table}.${column}`
  // An empty text stands for a missing date or number, but SQLite would compute with it as 0.
  const valueSql = since || isNumber ? `NULLIF(${qualifiedColumn}, '')` : qualifiedColumn
  // If the `since` column is empty, the result is far too large for any range.
  if (since) return OPERATOR_SQL[operator](`(${valueSql} - ifnull(${table}.${since}, 0))`)
  return OPERATOR_SQL[operator](isNumber ? `CAST(${valueSql} AS REAL)` : valueSql)
}

/** Returns the values in the order of their placeholders. */
export const getConditionValues = (conditions: readonly FilterCondition[]): SqlInput[] =>
  conditions.flatMap((condition) => {
    if ('any' in condition) return getConditionValues(condition.any)
    return 'sql' in condition ? [] : condition.values
  })

/**
 * Returns the SQL condition for records that aren't deleted and meet all conditions. The check for deleted records comes
 * last, because it excludes the fewest.
 */
export const buildWhereSql = (table: string, conditions: readonly FilterCondition[]): string =>
  [...conditions.map((condition) => buildConditionSql(table, condition)), notDeletedCondition(table)].join(
    ' AND ',
  )
