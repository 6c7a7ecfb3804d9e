/** How a table of the schema is declared to SQLite. */
import { escapeSqliteStringLiteral as quote } from './literals'
import type { Column, ColumnDefinitions, ColumnRules } from './schema'

const SQL_TYPES = { number: 'numeric', date: 'timestamp', text: 'varchar' }

const rulesOf = (column: Column): ColumnRules => (typeof column === 'string' ? { type: column } : column)

function declare(column: Column, isOnlyKey: boolean): string {
  const { type, primaryKey, autoIncrement, notNull, unique, default: value } = rulesOf(column)
  const numbered = autoIncrement && type === 'number'
  return [
    numbered ? 'INTEGER PRIMARY KEY AUTOINCREMENT' : SQL_TYPES[type],
    primaryKey && !autoIncrement && isOnlyKey && 'PRIMARY KEY',
    notNull && 'NOT NULL',
    value && `DEFAULT ${value}`,
    unique && 'UNIQUE',
  ]
    .filter(Boolean)
    .join(' ')
}

export function buildCreateTableSql(table: string, columns: ColumnDefinitions): string {
  const keys = Object.keys(columns).filter((name) => rulesOf(columns[name]!).primaryKey)
  const parts = Object.entries(columns).map(
    ([name, column]) => `${quote(name)} ${declare(column, keys.length === 1)}`,
  )
  if (keys.length > 1) parts.push(`PRIMARY KEY (${keys.join()})`)
  return `CREATE TABLE ${quote(table)} (${parts.join(', ')})`
}

export const buildCreateIndexSql = (table: string, name: string, columns: readonly string[]): string =>
  `CREATE INDEX IF NOT EXISTS ${quote(name)} ON ${quote(table)} (${columns.join()})`

/** A column that comes later can't be unique. It can't be the key either: SQLite refuses that. */
export function buildAddColumnType(column: Column): string {
  const { type, primaryKey, default: value } = rulesOf(column)
  if (primaryKey) return `${SQL_TYPES[type]} PRIMARY KEY`
  if (value === undefined || value === null) return SQL_TYPES[type]
  return `${SQL_TYPES[type]} DEFAULT ${typeof value === 'string' ? quote(value) : value}`
}
