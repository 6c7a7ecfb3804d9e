/** Returns SQL for an ID number as it is, and with a final "x" in upper and lower case, because rows contain both. */
const buildCaseVariantsSql = (idNumberSql: string) => [
  idNumberSql,
  `upper(${idNumberSql})`,
  `lower(${idNumberSql})`,
]

/**
 * Matches the rows of a resident. `idNumberSql` is a placeholder for the ID number, or the column of another row. An
 * empty ID number matches no row.
 */
export const buildResidentCondition = (idNumberSql = '?1', column = 'certNumId'): string =>
  `(${column} != '' AND ${column} IN (${buildCaseVariantsSql(idNumberSql).join()}))`

/** Matches the rows of several residents. `idNumberListSql` is a placeholder for a list of ID numbers. */
export const buildResidentsCondition = (idNumberListSql = '?1', column = 'certNumId'): string => {
  const variantQueries = buildCaseVariantsSql('value').map(
    (variant) => `SELECT ${variant} FROM json_each(${idNumberListSql})`,
  )
  return `(${column} != '' AND ${column} IN (${variantQueries.join(' UNION ALL ')}))`
}
