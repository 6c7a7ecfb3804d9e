/** What a filter asks of a column. The same conditions narrow a page's rows and the number beside them. */
import type { SqlInput } from '@/platform'

const comparisons = {
  '=': (column: string) => `${column} = ?`,
  '<>': (column: string) => `${column} <> ?`,
  contains: (column: string) => `${column} LIKE ? ESCAPE '\\'`,
  between: (column: string) => `${column} BETWEEN ? AND ?`,
  outside: (column: string) => `${column} NOT BETWEEN ? AND ?`,
}

export interface Condition {
  column: string
  /** Compares the time that has passed since this other column. */
  since?: string
  operator: keyof typeof comparisons
  values: readonly SqlInput[]
}

/** What the person typed, with nothing in it that LIKE would read as a wildcard. */
export const contains = (column: string, text: string): Condition => ({
  column,
  operator: 'contains',
  values: [`%${text.replace(/[\\%_]/g, '\\$&')}%`],
})

export function toSql(table: string, { column, since, operator }: Condition): string {
  const own = `${table}.${column}`
  // Forms leave an empty text where a date is missing, and it would count as 0.
  return comparisons[operator](since ? `(NULLIF(${own}, '') - ${table}.${since})` : own)
}
