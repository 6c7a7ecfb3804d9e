/** Returns SQL for an ID number as it is, and with a final "x" in upper and lower case, because rows contain both. */
const buildCaseVariantsSql = (number: string) => [number, `upper(${number})`, `lower(${number})`]

/** `resident` is a placeholder for the ID number, or the column of another row. An empty ID number matches no row. */
export const buildResidentCondition = (resident = '?1', column = 'certNumId'): string =>
  `(${column} != '' AND ${column} IN (${buildCaseVariantsSql(resident).join()}))`

/** `residents` is a placeholder for a list of ID numbers. */
export const buildResidentsCondition = (residents = '?1', column = 'certNumId'): string => {
  const variantQueries = buildCaseVariantsSql('value').map(
    (number) => `SELECT ${number} FROM json_each(${residents})`,
  )
  return `(${column} != '' AND ${column} IN (${variantQueries.join(' UNION ALL ')}))`
}
