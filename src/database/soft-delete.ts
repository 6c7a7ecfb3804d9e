/** Rows that a person deletes stay in their table, marked and hidden, until they are purged or brought back. */

/** The condition that every reader of business rows adds. */
export function notDeletedCondition(alias = ''): string {
  const flag = `${alias && `${alias}.`}is_deleted`
  return `(${flag} IS NULL OR ${flag} = '' OR (${flag} != 1 AND ${flag} != '1'))`
}
