/** Builds the SQL that creates tables, columns and indexes. */
import { escapeSqliteStringLiteral as quote } from './literals'
import type { ColumnDefinition, ColumnDefinitions, ColumnRules } from './schema'

/**
 * `numeric` is only a preference in SQLite: text that isn't a number is stored as text, so number
 * columns can hold an empty text.
 */
const SQL_TYPES = { number: 'numeric', date: 'timestamp', text: 'varchar' }

const toColumnRules = (column: ColumnDefinition): ColumnRules =>
  typeof column === 'string' ? { type: column } : column

/**
 * Joins the parts that apply, and `filter(Boolean)` drops the others. `textKeyColumn` becomes
 * `varchar PRIMARY KEY NOT NULL` if it is the table's only key.
 */
function buildColumnSql(column: ColumnDefinition, hasSinglePrimaryKey: boolean): string {
  const { type, primaryKey, autoIncrement, notNull, unique, default: defaultValue } = toColumnRules(column)
  const isAutoIncrement = autoIncrement && type === 'number'
  return [
    isAutoIncrement ? 'INTEGER PRIMARY KEY AUTOINCREMENT' : SQL_TYPES[type],
    primaryKey && !autoIncrement && hasSinglePrimaryKey && 'PRIMARY KEY',
    notNull && 'NOT NULL',
    defaultValue && `DEFAULT ${defaultValue}`,
    unique && 'UNIQUE',
  ]
    .filter(Boolean)
    .join(' ')
}

export function buildCreateTableSql(table: string, columns: ColumnDefinitions): string {
  const primaryKeys = Object.keys(columns).filter((name) => toColumnRules(columns[name]!).primaryKey)
  const definitions = Object.entries(columns).map(
    ([name, column]) => `${quote(name)} ${buildColumnSql(column, primaryKeys.length === 1)}`,
  )
  // SQLite allows one PRIMARY KEY clause per table, so a combined key is declared here and
  // `buildColumnSql` leaves it out of the columns.
  if (primaryKeys.length > 1) definitions.push(`PRIMARY KEY (${primaryKeys.join()})`)
  return `CREATE TABLE ${quote(table)} (${definitions.join(', ')})`
}

/**
 * Can run at every start. An existing index of that name stays as it is, even if `columns` has
 * changed.
 */
export const buildCreateIndexSql = (table: string, name: string, columns: readonly string[]): string =>
  `CREATE INDEX IF NOT EXISTS ${quote(name)} ON ${quote(table)} (${columns.join()})`

/**
 * Returns a column's type for `ALTER TABLE … ADD COLUMN`. SQLite can't add unique columns, so `unique` is ignored. It
 * also refuses primary keys, so adding one fails.
 */
export function buildAddColumnType(column: ColumnDefinition): string {
  const { type, primaryKey, default: defaultValue } = toColumnRules(column)
  if (primaryKey) return `${SQL_TYPES[type]} PRIMARY KEY`
  // Compares with undefined and null explicitly, so that 0 counts as a default: `is_deleted`
  // becomes `numeric DEFAULT 0`, and existing rows then read as 0.
  if (defaultValue === undefined || defaultValue === null) return SQL_TYPES[type]
  return `${SQL_TYPES[type]} DEFAULT ${typeof defaultValue === 'string' ? quote(defaultValue) : defaultValue}`
}
