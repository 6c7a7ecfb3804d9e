/** Turns values and table names into what SQLite understands. */

export type SqlValue = string | number | bigint | boolean | null

function toJsonText(value: object): string | null {
  try {
    return JSON.stringify(value) ?? null
  } catch {
    return null
  }
}

/** What a value is stored as: dates as epoch milliseconds, lists and records as JSON, nothing usable as null. */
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

/** The text between single quotes; also how this layer writes the names of tables and columns. */
export const escapeSqliteStringLiteral = (value: unknown): string =>
  `'${String(value).replaceAll("'", "''")}'`

/** For the rare statement that can't bind its values. */
export function toSqliteValueLiteral(value: unknown): string {
  const stored = toSqlValue(value)
  if (typeof stored === 'string') return escapeSqliteStringLiteral(stored)
  return typeof stored === 'boolean' ? String(stored).toUpperCase() : String(stored)
}
