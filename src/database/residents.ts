/**
 * Conditions that find a resident's rows by ID number. A final "x" may be stored in lower or upper case, and an empty
 * number matches no row.
 */
const buildCaseVariants = (number: string) => [number, `upper(${number})`, `lower(${number})`]

/** `resident` is a placeholder for the ID number, or the column of another row. */
export const buildResidentCondition = (resident = '?1', column = 'certNumId'): string =>
  `(${column} != '' AND ${column} IN (${buildCaseVariants(resident).join()}))`

/** `residents` is a placeholder for a list of ID numbers. */
export const buildResidentsCondition = (residents = '?1', column = 'certNumId'): string => {
  const variantQueries = buildCaseVariants('value').map(
    (number) => `SELECT ${number} FROM json_each(${residents})`,
  )
  return `(${column} != '' AND ${column} IN (${variantQueries.join(' UNION ALL ')}))`
}
