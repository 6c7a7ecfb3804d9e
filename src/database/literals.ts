/** Converts values and names for SQL statements. */

export type SqlValue = string | number | bigint | boolean | null

function toJsonText(value: object): string | null {
  try {
    return JSON.stringify(value) ?? null
  } catch {
    return null
  }
}

/**
 * Converts a value as it is stored: dates to epoch milliseconds, objects to JSON, and what SQLite can't store, such as
 * NaN, to null.
 */
export function toSqlValue(value: unknown): SqlValue {
  switch (typeof value) {
    case 'string':
    case 'boolean':
    case 'bigint':
      return value
    case 'number':
      return Number.isFinite(value) ? value : null
    case 'object':
      if (value instanceof Date) return toSqlValue(value.getTime())
      return value && toJsonText(value)
    default:
      return null
  }
}

/** Quotes a text for SQL. Names of tables and columns are quoted this way, too. */
export const escapeSqliteStringLiteral = (value: unknown): string =>
  `'${String(value).replaceAll("'", "''")}'`

/** Only for statements that can't bind their values. */
export function toSqliteValueLiteral(value: unknown): string {
  const sqlValue = toSqlValue(value)
  if (typeof sqlValue === 'string') return escapeSqliteStringLiteral(sqlValue)
  return typeof sqlValue === 'boolean' ? String(sqlValue).toUpperCase() : String(sqlValue)
}
